import { useContext, useEffect, useRef } from 'react'
import type { TextKey } from '../../../shared/i18n'
import { NoteUnsavedContext } from './form'

/**
 * For a section that "Save Settings" doesn't save: while it has unsaved edits, the footer names it
 * and leads to its own button, which takes the answered ref.
 */
export function useOwnSave(title: TextKey, isUnsaved: boolean) {
  const button = useRef<HTMLButtonElement>(null)
  const noteUnsaved = useContext(NoteUnsavedContext)
  useEffect(() => {
    if (!isUnsaved) return
    return noteUnsaved({
      title,
      show() {
        button.current?.scrollIntoView({ block: 'center' })
        button.current?.focus({ preventScroll: true })
      },
    })
  }, [title, isUnsaved, noteUnsaved])
  return button
}
