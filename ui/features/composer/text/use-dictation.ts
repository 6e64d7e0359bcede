import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { wrapFor } from '../../../controls/long-lines'
import { useAppStore } from '../../../store'
import { composerWorkspaceId } from '../../../store/prompts/composer'
import { useVoiceDictation, type VoiceDictation } from '../../voice/use-voice-dictation'
import { type DictatedStretch, followEdit, newWords } from './dictated-stretch'

/** Writes what is said into the field, beside whatever is typed meanwhile. */
export function useDictation(
  field: RefObject<HTMLTextAreaElement | null>,
  onWritten: () => void,
): VoiceDictation {
  const workspaceId = useAppStore(composerWorkspaceId)
  const stretch = useRef<DictatedStretch | null>(null)
  /** While an input method composes, which a change of the text would break off. */
  const composition = useRef<{ afterwards?: () => void } | null>(null)

  function write(transcript: string) {
    const text = field.current
    if (!text || !stretch.current) return
    if (composition.current) {
      composition.current.afterwards = () => write(transcript)
      return
    }
    // Not every change of the text comes with an event.
    const now = followEdit(stretch.current, text.value, text.selectionEnd)
    const words = newWords(now, transcript)
    if (words) {
      text.setRangeText(
        words,
        now.end,
        now.end,
        text.selectionStart === now.end ? 'end' : 'preserve',
      )
      text.wrap = wrapFor(text.value)
      if (text.selectionEnd === text.value.length) text.scrollTop = text.scrollHeight
      onWritten()
    }
    stretch.current = { value: text.value, end: now.end + words.length, written: transcript.length }
    if (!isInputElsewhere()) text.focus()
  }

  const dictation = useVoiceDictation({
    onStart() {
      const { value = '', selectionStart = 0 } = field.current ?? {}
      stretch.current = { value, end: selectionStart, written: 0 }
    },
    onInterim: write,
    onFinal(transcript) {
      write(transcript)
      if (!composition.current) stretch.current = null
    },
  })

  useEffect(() => {
    const text = field.current
    if (!text) return
    const listeners = new AbortController()
    const on = (type: string, listener: () => void) =>
      text.addEventListener(type, listener, { signal: listeners.signal })
    on('input', () => {
      stretch.current &&= followEdit(stretch.current, text.value, text.selectionEnd)
    })
    on('compositionstart', () => {
      composition.current = {}
    })
    on('compositionend', () => {
      const { afterwards } = composition.current ?? {}
      composition.current = null
      afterwards?.()
    })
    return () => listeners.abort()
  }, [field])

  function cancel() {
    dictation.cancel()
    stretch.current = null
    // The text is about to be replaced, which ends a composition without an event.
    composition.current = null
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: words belong to their workspace
  useLayoutEffect(() => cancel, [workspaceId])

  return { ...dictation, cancel }
}

/** Nothing takes the keys from someone who writes in another field. */
const isInputElsewhere = (): boolean =>
  document.activeElement?.matches('input, textarea, [contenteditable], dialog *') ?? false
