import { SHORTCUT_ACTIONS, shortcutProblem } from '../../shared/settings/shortcuts'
import type { KeyboardShortcuts, ShortcutAction } from '../../shared/types/settings'
import { type KeyPress, matchesShortcut } from '../shortcuts'
import { useAppStore } from '../store'
import { settingOf } from '../store/settings/setting'
import type { AppStore } from '../store/store'
import { findAction, isAvailable, runAction } from './actions'

type Phase = 'capture' | 'bubble'

const CODE_EDITOR = '.cm-editor'
const TERMINAL = '.xterm'
const SHORTCUT_RECORDER = '[data-shortcut-recorder]'

/** The unsaved bindings of the settings screen count at once. */
export const activeShortcuts = (
  state: Pick<AppStore, 'settingsDraft' | 'settings'>,
): KeyboardShortcuts => settingOf(state, 'shortcuts')

/** Before the focused element has the key. */
export const handleAppShortcut = (event: KeyboardEvent): void =>
  dispatchAppShortcut(event, 'capture')

/** After the focused element has left the key alone. */
export const handleAppShortcutAfterTarget = (event: KeyboardEvent): void =>
  dispatchAppShortcut(event, 'bubble')

function dispatchAppShortcut(event: KeyboardEvent, phase: Phase): void {
  if (event.defaultPrevented || targetIsWithin(event, SHORTCUT_RECORDER)) return
  const state = useAppStore.getState()
  const name = matchingAction(event, activeShortcuts(state), window.vellDesktop.system.platform)
  if (!name || shortcutPhase(event, name) !== phase) return
  const action = findAction(name)
  if (!isAvailable(action, state)) return
  event.preventDefault()
  event.stopPropagation()
  if (!event.repeat) runAction(action)
}

/** None at all while two actions share their keys, or one has keys that it can't have. */
function matchingAction(
  event: KeyPress,
  shortcuts: KeyboardShortcuts,
  platform: string,
): ShortcutAction | undefined {
  const name = SHORTCUT_ACTIONS.find((action) =>
    matchesShortcut(event, shortcuts[action], platform),
  )
  return name && !shortcutProblem(shortcuts, platform) ? name : undefined
}

/** Editors and terminals have the first say on keys of their own; elsewhere the shortcut wins. */
function shortcutPhase(event: KeyboardEvent, action: ShortcutAction): Phase {
  if (targetIsWithin(event, CODE_EDITOR)) return 'bubble'
  const isTerminalKey =
    action !== 'terminal' && isPlainCtrlChord(event) && targetIsWithin(event, TERMINAL)
  return isTerminalKey ? 'bubble' : 'capture'
}

const isPlainCtrlChord = ({ ctrlKey, altKey, metaKey, shiftKey }: KeyboardEvent): boolean =>
  ctrlKey && !altKey && !metaKey && !shiftKey

const targetIsWithin = ({ target }: KeyboardEvent, selector: string): boolean =>
  (target as Partial<Element> | null)?.closest?.(selector) != null
