import { useAppStore } from '../store'
import { isChatVisible } from '../store/views/workflows'
import { topLayer } from './modal-focus'
import { isTextField } from './typing'

/** These have a text of their own. */
const OTHER_TEXTS = '.file-preview, .terminal-panel, .chat-search, .search-frame'

/**
 * People click something and write on. Each space would press a button again, and in a list the
 * letters would choose something else.
 */
export function keepWordsFromControls(): void {
  window.addEventListener('mousedown', (event) => {
    const pressed = event.target as Element
    // The button works all the same, and the keys stay with the text beside it.
    const beside = pressed.closest('button')?.closest(OTHER_TEXTS)
    // Line numbers and fold marks would take them, and do nothing with them.
    const isGutter = pressed.closest('.cm-gutters') !== null
    if (isGutter || beside?.contains(document.activeElement)) event.preventDefault()
  })
  window.addEventListener('keydown', (event) => {
    const { key, ctrlKey, altKey, metaKey } = event
    const target = event.target as Element
    const isLetter = [...key].length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey
    if (!isLetter || event.defaultPrevented || topLayer()) return
    // Nobody knows what words are for that follow a click on no control.
    if (target === document.body || isTextField(target) || target.closest(OTHER_TEXTS)) return
    const state = useAppStore.getState()
    // The letter itself follows the focus.
    if (isChatVisible(state)) state.requestComposerFocus()
  })
}
