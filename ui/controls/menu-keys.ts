import { isLetterKey } from '../shortcuts'
import { useAppStore } from '../store'

/**
 * On a command line, Ctrl+W takes back a word and Ctrl+R searches. The menu would close or reload the
 * window, and with it what is being written or waits to be sent, in any project.
 */
export function keepTextFromMenuKeys(): void {
  window.addEventListener('keydown', (event) => {
    const { ctrlKey, metaKey, altKey, shiftKey } = event
    if (!ctrlKey || metaKey || altKey || shiftKey) return
    const target = event.target as HTMLElement
    const text = 'value' in target ? target.value : target.textContent
    const hasWaiting = Object.keys(useAppStore.getState().sendQueues).length > 0
    if (!target.matches(':read-write') || (text === '' && !hasWaiting)) return
    if (isLetterKey(event, 'w') || isLetterKey(event, 'r')) event.preventDefault()
  })
}
