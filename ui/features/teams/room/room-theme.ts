import { useEffect, useState } from 'react'
import { subscribeAppliedTheme } from '../../../model/themes/apply-theme'
import type { RoomAgentState } from './model/types'

const TOKENS = [
  'app',
  'surface',
  'surface-hover',
  'elevated',
  'border-strong',
  'primary',
  'secondary',
  'dim',
  'faint',
  'success',
  'warning',
  'error',
  'accent-fg',
] as const

type RoomColor = (typeof TOKENS)[number]

/** The theme's colours, each as "#" and six digits. */
export type RoomTheme = Record<RoomColor, string>

/** In the order of the legend. */
export const STATE_COLORS: Record<RoomAgentState, RoomColor> = {
  working: 'success',
  idle: 'dim',
  done: 'accent-fg',
  waiting: 'warning',
  error: 'error',
  stopped: 'faint',
}

/** A token may be a mix of others, which only the browser can work out: it paints them for us. */
function readRoomTheme(): RoomTheme {
  const style = getComputedStyle(document.documentElement)
  const canvas = document.createElement('canvas')
  canvas.width = TOKENS.length
  canvas.height = 1
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  for (const [x, name] of TOKENS.entries()) {
    context.fillStyle = style.getPropertyValue(`--color-${name}`)
    context.fillRect(x, 0, 1, 1)
  }
  const { data } = context.getImageData(0, 0, TOKENS.length, 1)
  const hex = (x: number) =>
    [...data.subarray(x * 4, x * 4 + 3)].map((part) => part.toString(16).padStart(2, '0')).join('')
  return Object.fromEntries(TOKENS.map((name, x) => [name, `#${hex(x)}`])) as RoomTheme
}

const keyOf = (theme: RoomTheme) => Object.values(theme).join()

/** Another one whenever a colour changes, also by an edit of the theme that is shown. */
export function useRoomTheme(): RoomTheme {
  const [theme, setTheme] = useState(readRoomTheme)
  useEffect(
    () =>
      subscribeAppliedTheme(() => {
        const next = readRoomTheme()
        setTheme((shown) => (keyOf(shown) === keyOf(next) ? shown : next))
      }),
    [],
  )
  return theme
}
