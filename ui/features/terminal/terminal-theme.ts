import type { ITheme } from '@xterm/xterm'

const BACKGROUND = ['--color-app', '#0a0a0a'] as const
const FOREGROUND = ['--color-primary', '#d4d4d4'] as const

/** Each colour's variable of the theme, and what stands in for it. */
const COLORS = {
  background: BACKGROUND,
  foreground: FOREGROUND,
  cursor: FOREGROUND,
  cursorAccent: BACKGROUND,
  selectionBackground: ['--cm-selection-bg', '#3b82f666'],
  black: BACKGROUND,
  red: ['--color-error', '#ef4444'],
  green: ['--color-success', '#22c55e'],
  yellow: ['--color-warning', '#eab308'],
  blue: ['--color-accent', '#3b82f6'],
  magenta: ['--cm-keyword', '#a855f7'],
  cyan: ['--cm-link', '#06b6d4'],
  white: FOREGROUND,
  brightBlack: ['--color-muted', '#525252'],
  brightRed: ['--color-error', '#f87171'],
  brightGreen: ['--color-success', '#4ade80'],
  brightYellow: ['--color-warning', '#facc15'],
  brightBlue: ['--color-accent', '#60a5fa'],
  brightMagenta: ['--cm-keyword', '#c084fc'],
  brightCyan: ['--cm-link', '#22d3ee'],
  brightWhite: ['--color-secondary', '#ffffff'],
} as const satisfies Partial<Record<keyof ITheme, readonly [string, string]>>

export function buildTerminalTheme(): ITheme {
  const style = getComputedStyle(document.documentElement)
  return Object.fromEntries(
    Object.entries(COLORS).map(([name, [variable, fallback]]) => [
      name,
      style.getPropertyValue(variable).trim() || fallback,
    ]),
  )
}
