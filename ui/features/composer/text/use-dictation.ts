import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { focusBehindLayers } from '../../../controls/modal-focus'
import { useAppStore } from '../../../store'
import { composerWorkspaceId } from '../../../store/prompts/composer'
import { useVoiceDictation, type VoiceDictation } from '../../voice/use-voice-dictation'
import { type DictatedStretch, followEdit, newWords } from './dictated-stretch'
import { insertWords, typeLateWords } from './insert-words'

/** Writes what is said into the field, beside whatever is typed meanwhile. */
export function useDictation(
  field: RefObject<HTMLTextAreaElement | null>,
  onWritten: () => void,
): VoiceDictation & { letTextGo(): void } {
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
    if (!isInputElsewhere()) focusBehindLayers(text)
    if (words) {
      insertWords(text, words, now.end)
      if (text.selectionEnd === text.value.length) text.scrollTop = text.scrollHeight
      onWritten()
    }
    stretch.current = { value: text.value, end: now.end + words.length, written: transcript.length }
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
    on('focus', () => typeLateWords(text))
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

  /** For a text that goes out: words that are still due come into the emptied field. */
  function letTextGo() {
    dictation.cancelRecording()
    stretch.current &&= followEdit(stretch.current, '', 0)
    // The text is about to be replaced, which ends a composition without an event.
    composition.current = null
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: words belong to their workspace
  useLayoutEffect(() => {
    return () => {
      dictation.cancel()
      letTextGo()
    }
  }, [workspaceId])

  return { ...dictation, letTextGo }
}

/** Nothing takes the keys from someone who writes in another field. */
const isInputElsewhere = (): boolean =>
  document.activeElement?.matches('input, textarea, [contenteditable], dialog *') ?? false
