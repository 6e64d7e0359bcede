import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { baseName } from '../../../../shared/paths'
import { t } from '../../../i18n'
import { useAppStore } from '../../../store'
import { useChatVisible } from '../../../store/views/visibility'
import { createDebouncedBuffer } from '../editor/debounced-buffer'
import { type PreviewLoadError, toPreviewLoadError } from './preview-error'
import { useRereading } from './use-rereading'

const EDITOR_INPUT_DEBOUNCE_MS = 150
const SAVED_BADGE_MS = 2000

/** Agents write to the same files: what came from them since is not replaced unasked. */
async function mayReplace(path: string, savedContent: string | null, text: string) {
  const { files, system } = window.vellDesktop
  const onDisk = await files.read(path).catch(async () => {
    // What is no text, or too long for the editor, is somebody's work too.
    const { exists, isDirectory } = await system.pathKind(path)
    return exists && !isDirectory ? null : savedContent
  })
  if (onDisk === savedContent || onDisk === text) return true
  const fileName = baseName(path)
  return useAppStore.getState().requestConfirm({
    message: t('files.preview.changedOnDisk', { fileName }),
    confirmLabel: t('files.preview.saveTitle'),
    cancelLabel: t('editorGuard.keepEditing'),
    danger: true,
  })
}

/** The text of one file between the disk and the editor. A PDF is left to its viewer. */
export function useFileBuffer(path: string, isPdf: boolean) {
  const setEditorDirty = useAppStore((state) => state.setEditorDirty)
  const { occasion, isReading, readAgain } = useRereading()
  const isVisible = useChatVisible()
  const [content, setContent] = useState<string | null>(null)
  const [savedContent, setSavedContent] = useState<string | null>(null)
  const [error, setError] = useState<PreviewLoadError | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  /** Grows with each save. */
  const [saves, setSaves] = useState(0)
  const [showsSaved, setShowsSaved] = useState(false)
  /** What the editor holds, ahead of `content` while somebody types. */
  const typed = useRef<string | null>(null)
  const isOpen = useRef(true)
  // Drawn at once: a key pressed between the commit and a later drawing would be overwritten.
  const [buffer] = useState(() =>
    createDebouncedBuffer(EDITOR_INPUT_DEBOUNCE_MS, (text) => flushSync(() => setContent(text))),
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: each occasion may bring a newer file
  useEffect(() => {
    // Out of sight a text that changes would lose the place in it.
    if (isPdf || !isVisible) return
    let isCurrent = true
    const isEdited = () => typed.current !== savedContent
    const mayShow = () => {
      if (isCurrent) isReading.current = false
      return isCurrent && !isEdited()
    }
    isReading.current = true
    window.vellDesktop.files.read(path).then(
      (text) => {
        if (!mayShow()) return
        typed.current = text
        // Drawn at once too, or a commit that comes between would bring back the text before.
        flushSync(() => {
          setContent(text)
          setSavedContent(text)
          setError(null)
        })
      },
      (failure) => {
        if (mayShow()) setError(toPreviewLoadError(failure, 'readFailed'))
      },
    )
    return () => {
      isCurrent = false
    }
  }, [path, isPdf, isVisible, occasion])

  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
      buffer.cancel()
      setEditorDirty(false)
    }
  }, [buffer, setEditorDirty])

  useEffect(() => {
    if (saves === 0) return
    setShowsSaved(true)
    const timer = setTimeout(() => setShowsSaved(false), SAVED_BADGE_MS)
    return () => clearTimeout(timer)
  }, [saves])

  function edit(text: string): void {
    typed.current = text
    buffer.push(text)
    setEditorDirty(text !== savedContent)
  }

  async function save(): Promise<void> {
    const text = buffer.flush() ?? content
    if (text === null) return
    setIsSaving(true)
    setShowsSaved(false)
    try {
      if (!(await mayReplace(path, savedContent, text))) return
      await window.vellDesktop.files.write(path, text)
      setError(null)
      setSavedContent(text)
      setSaves((count) => count + 1)
      // A slow save may end when the mark belongs to the next file already.
      if (isOpen.current) setEditorDirty(typed.current !== text)
    } catch (failure) {
      setError(toPreviewLoadError(failure, 'saveFailed'))
    } finally {
      setIsSaving(false)
    }
  }

  function revert(): void {
    if (savedContent === null) return
    // Through the typed text, or the editor would see no change and keep it.
    buffer.flush()
    typed.current = savedContent
    setContent(savedContent)
    setEditorDirty(false)
    readAgain()
  }

  return { content, savedContent, error, isSaving, showsSaved, saves, edit, save, revert }
}
