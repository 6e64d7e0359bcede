import { isLetterKey } from '../../shortcuts'

type ClipboardKey = Pick<
  KeyboardEvent,
  'code' | 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'
>

export const usesCtrlClipboardShortcuts = (platform: string): boolean => platform !== 'darwin'

/**
 * Copying and pasting are the browser's, not the shell's. Without a selection Ctrl+C interrupts, as it
 * does in any terminal.
 */
export function isNativeClipboardShortcut(
  event: ClipboardKey,
  platform: string,
  hasSelection: boolean,
): boolean {
  const usesCtrl = usesCtrlClipboardShortcuts(platform)
  const isHeld = usesCtrl ? event.ctrlKey && !event.metaKey : event.metaKey && !event.ctrlKey
  if (!isHeld || event.altKey) return false
  return isLetterKey(event, 'v') || (isLetterKey(event, 'c') && hasSelection)
}
