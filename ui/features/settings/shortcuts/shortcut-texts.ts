/*
 * Turns shortcut actions, problems and refused recordings into translated text. refusalText names
 * the action that already holds the keys when it can, and otherwise falls back on problemText;
 * both take their action names from actionLabel.
 */
import type { ShortcutProblem } from '../../../../shared/settings/shortcuts'
import type { ShortcutAction } from '../../../../shared/types/settings'
import type { Translate } from '../../../i18n'
import { duplicateShortcutOwner, formatShortcut } from '../../../shortcuts'

/**
 * These actions borrow a label used elsewhere in the app; the others are looked up as
 * settings.shortcuts plus the action's own name.
 */
const NAMES_ELSEWHERE = {
  files: 'chat.toolbar.fileTree',
  diff: 'chat.toolbar.diffViewer',
  terminal: 'chat.toolbar.terminal',
  review: 'chat.toolbar.reviewPanel',
  newSession: 'common.newSession',
  settings: 'common.settings',
} as const

/** An attempt to record keys that the action can't have. */
export interface ShortcutRefusal {
  action: ShortcutAction
  /**
   * Null when the key press gave no usable binding.
   */
  binding: string | null
  problem: ShortcutProblem
}

export const actionLabel = (action: ShortcutAction, t: Translate): string =>
  action in NAMES_ELSEWHERE
    ? t(NAMES_ELSEWHERE[action as keyof typeof NAMES_ELSEWHERE])
    : t(`settings.shortcuts.${action as Exclude<ShortcutAction, keyof typeof NAMES_ELSEWHERE>}`)

export function problemText(problem: ShortcutProblem, t: Translate): string {
  // The kind is part of the text key, so a new kind of problem needs a text of the same name.
  if (problem.kind !== 'duplicate') return t(`settings.shortcuts.${problem.kind}`)
  const [action, other] = [problem.action, problem.other].map((one) => actionLabel(one, t))
  return t('settings.shortcuts.duplicate', { action: action!, other: other! })
}

export function refusalText(
  { action, binding, problem }: ShortcutRefusal,
  t: Translate,
  platform: string,
): string {
  const owner = duplicateShortcutOwner(problem, action)
  // Without a binding there are no keys to name, as with an invalid press.
  if (!owner || !binding) return problemText(problem, t)
  return t('settings.shortcuts.inUse', {
    shortcut: formatShortcut(binding, platform),
    action: actionLabel(owner, t),
  })
}
