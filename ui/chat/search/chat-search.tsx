import './search.css'
import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'
import { useFrameState } from '../../store/frame-state'
import { areAllRowsFilled, useAllRowsFilled } from '../rows/row-filler'
import { findRanges } from './find-matches'
import { applyHighlights, ensureHighlightStyles } from './highlights'
import { scrollMatchIntoView } from './scroll-to-match'

/** Finds a text in what the conversation shows. */
export function ChatSearch({
  container,
  focusNonce,
  onClose,
}: {
  container: HTMLElement | null
  /** Grows with every wish to type a new query. */
  focusNonce: number
  onClose: () => void
}) {
  const { t } = useTranslation()
  const messages = useFrameState((state) => state.messages)
  const isComplete = useAllRowsFilled()
  const [query, setQuery] = useState('')
  const [found, setFound] = useState<{ matches: Range[]; current: number }>({
    matches: [],
    current: 0,
  })
  /** The query whose first match was shown, or that the user went on from. */
  const searched = useRef('')
  const bar = useRef<HTMLElement>(null)
  const input = useRef<HTMLInputElement>(null)
  useComposerFocusAfter(bar)
  const { matches, current } = found

  useLayoutEffect(() => {
    ensureHighlightStyles()
    return () => applyHighlights([], 0)
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each wish counts
  useLayoutEffect(() => {
    input.current?.focus()
    input.current?.select()
  }, [focusNonce])

  // biome-ignore lint/correctness/useExhaustiveDependencies: new messages hold new matches
  useEffect(() => {
    const ranges = container ? findRanges(container, query) : []
    const isNewQuery = searched.current !== query
    // The history may still load, or of a long one the first match may still have to be drawn.
    if (messages.length > 0 && areAllRowsFilled()) searched.current = query
    setFound((before) => ({
      matches: ranges,
      current: isNewQuery ? 0 : Math.max(0, Math.min(before.current, ranges.length - 1)),
    }))
    if (isNewQuery && container && ranges[0]) scrollMatchIntoView(container, ranges[0])
  }, [container, query, messages, isComplete])

  useEffect(() => applyHighlights(matches, current), [matches, current])

  function step(by: 1 | -1) {
    if (matches.length === 0) return
    searched.current = query
    const next = (current + by + matches.length) % matches.length
    setFound({ matches, current: next })
    if (container) scrollMatchIntoView(container, matches[next]!)
  }

  function handleKey(event: KeyboardEvent) {
    if (isImeComposing(event.nativeEvent)) return
    // The buttons answer Enter themselves.
    const isStep = event.key === 'Enter' && event.target === input.current
    if (event.key !== 'Escape' && !isStep) return
    // Handled here, or Escape would also stop the turn.
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Escape') onClose()
    else step(event.shiftKey ? -1 : 1)
  }

  return (
    <search ref={bar} className="chat-search" onKeyDown={handleKey}>
      <input
        ref={input}
        value={query}
        placeholder={t('chat.search.placeholder')}
        aria-label={t('chat.search.placeholder')}
        onChange={({ target }) => setQuery(target.value)}
      />
      <span className="chat-search-count" aria-live="polite">
        {query && `${matches.length === 0 ? 0 : current + 1}/${matches.length}`}
      </span>
      <IconButton
        title={t('chat.search.previousMatch')}
        disabled={matches.length === 0}
        onClick={() => step(-1)}
      >
        <ChevronUp />
      </IconButton>
      <IconButton
        title={t('chat.search.nextMatch')}
        disabled={matches.length === 0}
        onClick={() => step(1)}
      >
        <ChevronDown />
      </IconButton>
      <IconButton title={t('chat.search.closeWithShortcut')} onClick={onClose}>
        <X />
      </IconButton>
    </search>
  )
}
