import type { Accelerator } from '../messages'
import { listenLast } from './listen-last'
import { send } from './transport'

let accelerators: (Accelerator | null)[] = []

export function setAccelerators(next: (Accelerator | null)[]): void {
  accelerators = next
}

/** Keys that a browser takes for itself and an application's window must not. */
const BROWSER_KEYS = [...'defghjklnoprstuw', 'f4']
const BROWSER_SHIFT_KEYS = ['a', 'b', 'c', 'delete', 'i', 'm']
const HISTORY_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'Home'])
const BROWSER_FUNCTION_KEYS = new Set(['F1', 'F3', 'F5', 'F6', 'F7', 'F11', 'F12'])

export function isBrowserKey(event: KeyboardEvent): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey, key } = event
  if (BROWSER_FUNCTION_KEYS.has(key)) return true
  // On a Mac these move the caret.
  if (altKey && HISTORY_KEYS.has(key)) return !navigator.platform.startsWith('Mac')
  if (!(ctrlKey || metaKey) || altKey) return false
  const isOneOf = (names: string[]) => names.some((name) => isKey(event, name))
  return isOneOf(BROWSER_KEYS) || (shiftKey && isOneOf(BROWSER_SHIFT_KEYS))
}

/** On a keyboard with another script, the key that has the letter's place counts. */
function isKey({ key, code }: KeyboardEvent, wanted: string): boolean {
  if (key.toLowerCase() === wanted) return true
  return key > '\u007f' && code.toLowerCase() === `key${wanted}`
}

const fits = (event: KeyboardEvent, accelerator: Accelerator | null) =>
  accelerator !== null &&
  event.ctrlKey === accelerator.ctrl &&
  event.shiftKey === accelerator.shift &&
  event.altKey === accelerator.alt &&
  event.metaKey === accelerator.meta &&
  isKey(event, accelerator.key)

/** The menu gets the keys that the page leaves over. */
function takeLeftOver(event: KeyboardEvent): void {
  if (event.defaultPrevented) return
  const index = accelerators.findIndex((accelerator) => fits(event, accelerator))
  if (index < 0 && !isBrowserKey(event)) return
  event.preventDefault()
  if (index >= 0) send({ type: 'accelerator', index })
}

export const watchKeys = () => listenLast('keydown', takeLeftOver)
