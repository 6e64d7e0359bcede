import type { KeyboardShortcuts, ShortcutAction } from '../types/settings'
import { isRecord } from '../values'

const MODIFIERS = ['Mod', 'Ctrl', 'Meta', 'Alt', 'Shift'] as const
type Modifier = (typeof MODIFIERS)[number]

/** The character of each key that is stored under a name. */
export const KEY_CHARACTERS: Record<string, string> = {
  Backquote: '`',
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backslash: '\\',
  BracketLeft: '[',
  BracketRight: ']',
  Minus: '-',
  Equal: '=',
  Semicolon: ';',
  Quote: "'",
}

export const KEY_PATTERN = new RegExp(
  `^(?:[A-Z0-9]|F[1-9]|F1[0-2]|${Object.keys(KEY_CHARACTERS).join('|')})$`,
)

/** In the order in which a clash is looked for: the later action is the one at fault. */
export const DEFAULT_KEYBOARD_SHORTCUTS: KeyboardShortcuts = {
  modelSelector: 'Mod+Shift+M',
  sidebar: 'Mod+B',
  files: 'Mod+Shift+E',
  diff: 'Mod+G',
  terminal: 'Ctrl+Backquote',
  review: 'Mod+Shift+U',
  newSession: 'Mod+N',
  previousProject: 'Mod+Shift+BracketLeft',
  nextProject: 'Mod+Shift+BracketRight',
  previousSession: 'Mod+BracketLeft',
  nextSession: 'Mod+BracketRight',
  commitPush: 'Mod+Shift+H',
  settings: 'Mod+Comma',
  commandPalette: 'Mod+K',
  notes: 'Ctrl+Shift+P',
  thinkingBlocks: 'Mod+T',
  pushToTalk: 'Mod+Shift+T',
  globalDictation: null,
}

export const SHORTCUT_ACTIONS = Object.keys(DEFAULT_KEYBOARD_SHORTCUTS) as ShortcutAction[]

/** Taken by the application menu and the editors. */
const RESERVED_SHORTCUTS = [
  'Mod+Shift+N',
  'Mod+O',
  'Mod+Q',
  'Mod+W',
  'Mod+M',
  'Mod+R',
  'Mod+Shift+R',
  'Mod+Alt+I',
  'Ctrl+Shift+I',
  'Mod+Z',
  'Mod+Shift+Z',
  'Mod+Y',
  'Mod+X',
  'Mod+C',
  'Mod+V',
  'Mod+Shift+V',
  'Mod+A',
  'Mod+S',
  'Mod+F',
  'Ctrl+P',
  'Mod+Equal',
  'Mod+Shift+Equal',
  'Mod+Minus',
  'Mod+0',
]

export type ShortcutProblem =
  | { kind: 'invalid' | 'reserved'; action: ShortcutAction }
  | { kind: 'duplicate'; action: ShortcutAction; other: ShortcutAction }

/** The parts of a binding in canonical order, the key last; null when it is none. */
export function parseShortcut(value: unknown): string[] | null {
  if (typeof value !== 'string') return null
  const parts = value.split('+')
  const key = parts.pop() ?? ''
  const has = (modifier: Modifier) => parts.includes(modifier)
  if (!KEY_PATTERN.test(key) || new Set(parts).size !== parts.length) return null
  if (!parts.every((part) => MODIFIERS.includes(part as Modifier))) return null
  if (!has('Mod') && !has('Ctrl') && !has('Meta')) return null
  if (has('Mod') && (has('Ctrl') || has('Meta'))) return null
  return [...MODIFIERS.filter(has), key]
}

/** The parts with "Mod" replaced by the platform's own key. */
export function resolvedParts(binding: unknown, platform: string): string[] | null {
  const primary = platform === 'darwin' ? 'Meta' : 'Ctrl'
  return parseShortcut(binding)?.map((part) => (part === 'Mod' ? primary : part)) ?? null
}

/** For valid bindings. */
const resolvedShortcut = (binding: string, platform: string): string =>
  resolvedParts(binding, platform)?.join('+') ?? binding

const ACCELERATOR_MODIFIERS: Record<string, string> = {
  Mod: 'CommandOrControl',
  Ctrl: 'Control',
  Meta: 'Super',
}

/** The binding in the words of the system-wide shortcut registry. */
export function shortcutAccelerator(binding: unknown): string | null {
  const parts = parseShortcut(binding)
  if (!parts) return null
  return parts.map((part) => ACCELERATOR_MODIFIERS[part] ?? KEY_CHARACTERS[part] ?? part).join('+')
}

/** The first binding, in the order of the actions, that can't be used. */
export function shortcutProblem(
  shortcuts: Partial<Record<ShortcutAction, unknown>>,
  platform: string,
): ShortcutProblem | null {
  const reserved = new Set(RESERVED_SHORTCUTS.map((binding) => resolvedShortcut(binding, platform)))
  const owners = new Map<string, ShortcutAction>()
  for (const action of SHORTCUT_ACTIONS) {
    const binding = shortcuts[action]
    if (binding === null) continue
    const resolved = resolvedParts(binding, platform)?.join('+')
    if (resolved === undefined) return { kind: 'invalid', action }
    if (reserved.has(resolved)) return { kind: 'reserved', action }
    const other = owners.get(resolved)
    if (other) return { kind: 'duplicate', action, other }
    owners.set(resolved, action)
  }
  return null
}

/** A stored map with what it lacks or can't be read taken from the defaults. */
export function normalizeKeyboardShortcuts(value: unknown): KeyboardShortcuts {
  const shortcuts = { ...DEFAULT_KEYBOARD_SHORTCUTS }
  if (!isRecord(value)) return shortcuts
  for (const action of SHORTCUT_ACTIONS) {
    if (value[action] === null) shortcuts[action] = null
    else shortcuts[action] = parseShortcut(value[action])?.join('+') ?? shortcuts[action]
  }
  return shortcuts
}
