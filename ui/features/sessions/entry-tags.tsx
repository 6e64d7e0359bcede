/*
 * Shows the tags of a session as removable chips, followed by the suggested tag and, where
 * allowed, a way to add one. Tags live in the store and are changed only through its actions; the
 * component itself holds just the draft of a new tag. AddTag switches between a button and a field
 * and hands the focus from one to the other.
 */
import { Sparkles, Tag, X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'

/**
 * One shared array for sessions without tags. A new one made in the selector would look like a
 * changed value each time the store is read.
 */
const NO_TAGS: string[] = []

/** What the user calls a session, and what the application suggests. */
export function EntryTags({ sessionId, canAdd }: { sessionId: string; canAdd: boolean }) {
  const { t } = useTranslation()
  const tags = useAppStore((state) => state.sessionTags[sessionId] ?? NO_TAGS)
  const autoTag = useAppStore((state) => state.autoTags[sessionId])
  const { removeSessionTag, removeAutoTag } = useAppStore.getState()
  return (
    <div className="session-tags">
      {tags.map((tag) => (
        <Chip
          key={tag}
          icon={<Tag />}
          text={tag}
          removeLabel={t('sessions.tags.removeTag', { tag })}
          onRemove={() => void removeSessionTag(sessionId, tag)}
        />
      ))}
      {autoTag && (
        <Chip
          icon={<Sparkles />}
          text={autoTag}
          title={t('sessions.tags.autoTagHint')}
          removeLabel={t('sessions.tags.removeAutoTag', { tag: autoTag })}
          onRemove={() => void removeAutoTag(sessionId)}
        />
      )}
      {canAdd && <AddTag sessionId={sessionId} />}
    </div>
  )
}

function Chip({
  icon,
  text,
  title,
  removeLabel,
  onRemove,
}: {
  icon: ReactNode
  text: string
  /** Only what the application suggests needs explaining. */
  title?: string
  removeLabel: string
  onRemove: () => void
}) {
  // The title has two uses: it is the tooltip, and its presence gives the chip the look of a
  // suggested tag.
  return (
    <span className={`badge session-tag${title ? ' session-tag-auto' : ''}`} title={title}>
      {icon}
      {text}
      <button type="button" title={removeLabel} aria-label={removeLabel} onClick={onRemove}>
        <X />
      </button>
    </span>
  )
}

function AddTag({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const [text, setText] = useState('')
  const opener = useRef<HTMLButtonElement>(null)

  // The function returned while the field is open runs as cleanup once it closes. By then the
  // button is rendered again and its ref is set, so the focus returns to it instead of being lost
  // with the field. If the whole component goes away the ref is empty and nothing happens.
  useEffect(() => (isOpen ? () => opener.current?.focus() : undefined), [isOpen])

  async function add() {
    const tag = text.trim()
    // A blank tag is not added, and the field stays open.
    if (!tag) return
    // The field is cleared and closed only after the store has finished, so a failed call leaves
    // the typed text in place.
    await useAppStore.getState().addSessionTag(sessionId, tag)
    setText('')
    setOpen(false)
  }

  function handleKey(event: KeyboardEvent) {
    // The Enter that confirms an IME composition must not add the tag yet.
    if (isImeComposing(event.nativeEvent)) return
    if (event.key === 'Enter') void add()
    else if (event.key === 'Escape') setOpen(false)
    else return
    // This handler also serves the add button, where Enter would cause a click too; preventing it
    // keeps the tag from being added twice. Other keys have already returned and work as usual.
    event.preventDefault()
  }

  if (!isOpen) {
    return (
      <button
        ref={opener}
        type="button"
        className="link session-add-tag"
        onClick={() => setOpen(true)}
      >
        <Tag />
        {t('sessions.tags.addTag')}
      </button>
    )
  }
  return (
    <span className="session-new-tag">
      <input
        // biome-ignore lint/a11y/noAutofocus: the user has just asked for it
        autoFocus
        aria-label={t('sessions.tags.addTag')}
        placeholder={t('sessions.tags.addPlaceholder')}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={handleKey}
      />
      <button type="button" onClick={add} onKeyDown={handleKey}>
        {t('sessions.tags.add')}
      </button>
    </span>
  )
}
