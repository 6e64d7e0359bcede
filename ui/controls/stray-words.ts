import { useAppStore } from '../store'
import { isChatVisible } from '../store/views/workflows'
import { leaveFocusToComposer } from './composer-focus'
import { topLayer } from './modal-focus'
import { isTextField } from './typing'

/** These have a text of their own. */
const OTHER_TEXTS = '.file-preview, .terminal-panel, .chat-search, .search-frame'
const CONTROL = 'a, button, [role="button"]'
/** The next keys are for what these open, or for the question that they answer. */
const KEEPS_KEYS = `[aria-expanded], [aria-haspopup], [aria-modal="true"], .ask-user, ${OTHER_TEXTS}`
/** No letter is for these, wherever the focus was before. */
const AROUND_CHAT = '.sidebar-navigation, .workspace-tabs, .tool-rail'
/** Links are marked, tabs dragged, and a dialog of a side panel gives the focus back to the panel. */
const NEVER_FOCUSED = 'button:not([draggable="true"] *, .chat-side-panel *)'
const PRESSED_BY_SPACE = 'button, summary, select, input:read-only, [role="button"], [role="tree"]'

/**
 * People click something and write on. Each space would press a button again, and in a list the
 * letters would choose something else.
 */
export function keepWordsFromControls(): void {
  keepMessageBoxInUse()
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
  window.addEventListener('keydown', keepFromInputMethodKeys, { capture: true })
}

/**
 * An input method rests on a button, and the first letter typed there stays a Latin one, even where it
 * reaches the message box. So the box keeps the focus when something else is clicked, or gets it back.
 */
function keepMessageBoxInUse(): void {
  let clicked: HTMLElement | null = null
  window.addEventListener('mousedown', (event) => {
    const control = (event.target as Element).closest<HTMLElement>(CONTROL)
    const isWriting = document.activeElement?.matches('.composer-text')
    const isForMessage = isWriting || control?.closest(AROUND_CHAT)
    clicked = isForMessage && !control?.closest(KEEPS_KEYS) ? control : null
    if (isWriting && clicked?.matches(NEVER_FOCUSED)) event.preventDefault()
  })
  window.addEventListener('click', ({ detail }) => {
    const isByKey = detail === 0
    // What is marked can still be copied.
    if (!clicked || isByKey || !getSelection()!.isCollapsed) return
    if (isChatVisible(useAppStore.getState())) leaveFocusToComposer(clicked)
  })
}

/** They switch the input method, and are no wish to press the button again. */
function keepFromInputMethodKeys(event: KeyboardEvent): void {
  const isSwitch = event.key === ' ' && (event.ctrlKey || event.shiftKey)
  if (!isSwitch || !(event.target as Element).matches(PRESSED_BY_SPACE)) return
  event.preventDefault()
  event.stopPropagation()
}
