import {
  KEY_CHARACTERS,
  KEY_PATTERN,
  resolvedParts,
  type ShortcutProblem,
} from '../shared/settings/shortcuts'
import type { ShortcutAction } from '../shared/types/settings'

/** What the rules read of a keyboard event. */
export type KeyPress = Pick<
  KeyboardEvent,
  'code' | 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'isComposing' | 'keyCode'
>

const COMPOSING_KEY_CODE = 229
const RELEASED_MODIFIERS: Record<string, string> = {
  Control: 'Ctrl',
  Meta: 'Meta',
  Alt: 'Alt',
  Shift: 'Shift',
}
const PUNCTUATION = new Map(Object.entries(KEY_CHARACTERS).map(([name, char]) => [char, name]))

/** The key belongs to an input method that composes text; every key handler leaves it alone. */
export function isImeComposing(event: Pick<KeyPress, 'isComposing' | 'keyCode'>): boolean {
  return event.isComposing || event.keyCode === COMPOSING_KEY_CODE
}

/** Letters and digits by their place on the keyboard, whatever its layout. */
function eventKey({ code, key }: Pick<KeyPress, 'code' | 'key'>): string {
  const position = /^(?:Key([A-Z])|Digit([0-9]))$/.exec(code)
  if (position) return (position[1] ?? position[2]) as string
  if (KEY_PATTERN.test(code)) return code
  return PUNCTUATION.get(key) ?? key.toUpperCase()
}

/** For keys that can't be changed: on another alphabet the letter's place on the keyboard counts. */
export function isLetterKey(
  { code, key }: Pick<KeyPress, 'code' | 'key'>,
  letter: string,
): boolean {
  const typed = key.toLowerCase()
  return typed === letter || (!/^[!-~]$/.test(typed) && code === `Key${letter.toUpperCase()}`)
}

export function matchesShortcut(
  event: KeyPress,
  binding: string | null,
  platform: string,
): boolean {
  if (binding === null || isImeComposing(event)) return false
  const parts = resolvedParts(binding, platform)
  return (
    parts !== null &&
    event.ctrlKey === parts.includes('Ctrl') &&
    event.metaKey === parts.includes('Meta') &&
    event.altKey === parts.includes('Alt') &&
    event.shiftKey === parts.includes('Shift') &&
    eventKey(event) === parts.at(-1)
  )
}

/** Whether letting go of this key ends a held combination. */
export function releasesShortcut(
  event: Pick<KeyPress, 'code' | 'key'>,
  binding: string | null,
  platform: string,
): boolean {
  const parts = resolvedParts(binding, platform)
  if (!parts) return false
  const modifier = RELEASED_MODIFIERS[event.key]
  return modifier ? parts.includes(modifier) : eventKey(event) === parts.at(-1)
}

/** The binding that a key press stands for; null when it can't be one. */
export function captureShortcut(event: KeyPress, platform: string): string | null {
  if (isImeComposing(event) || (!event.ctrlKey && !event.metaKey)) return null
  const key = eventKey(event)
  if (!KEY_PATTERN.test(key)) return null
  const [primary, secondary] =
    platform === 'darwin' ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey]
  const usesMod = primary && !secondary
  return [
    usesMod && 'Mod',
    !usesMod && event.ctrlKey && 'Ctrl',
    !usesMod && event.metaKey && 'Meta',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
    key,
  ]
    .filter(Boolean)
    .join('+')
}

/** The action that already has the keys just given to `action`. */
export function duplicateShortcutOwner(
  problem: ShortcutProblem | null,
  action: ShortcutAction,
): ShortcutAction | null {
  if (problem?.kind !== 'duplicate') return null
  if (problem.action === action) return problem.other
  return problem.other === action ? problem.action : null
}

/** A valid binding in the words on the keys. */
export function formatShortcut(binding: string, platform: string): string {
  const words = (resolvedParts(binding, platform) ?? [binding]).map((part) =>
    part === 'Meta' && platform === 'darwin' ? 'Cmd' : (KEY_CHARACTERS[part] ?? part),
  )
  return words.join('+')
}
