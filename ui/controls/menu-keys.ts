import { isLetterKey } from '../shortcuts'

/**
 * On a command line, Ctrl+W takes back a word and Ctrl+R searches. The menu would close or reload the
 * window, and with it what is being written.
 */
export function keepTextFromMenuKeys(): void {
  window.addEventListener('keydown', (event) => {
    const { ctrlKey, metaKey, altKey, shiftKey } = event
    if (!ctrlKey || metaKey || altKey || shiftKey) return
    const target = event.target as HTMLElement
    const text = 'value' in target ? target.value : target.textContent
    if (!target.matches(':read-write') || text === '') return
    if (isLetterKey(event, 'w') || isLetterKey(event, 'r')) event.preventDefault()
  })
}
