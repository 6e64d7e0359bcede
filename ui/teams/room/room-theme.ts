import { useEffect, useState } from 'react'
import { subscribeAppliedTheme } from '../../model/themes/apply-theme'

const TOKENS = {
  app: 'app',
  surface: 'surface',
  surfaceHover: 'surface-hover',
  elevated: 'elevated',
  borderStrong: 'border-strong',
  primary: 'primary',
  secondary: 'secondary',
  dim: 'dim',
  faint: 'faint',
  success: 'success',
  warning: 'warning',
  error: 'error',
  accentFg: 'accent-fg',
}

/** The theme's colours, each as "#" and six digits. */
export type RoomTheme = Record<keyof typeof TOKENS, string>

/** A token may be a mix of others, which only the browser can work out: it paints them for us. */
export function readRoomTheme(): RoomTheme {
  const names = Object.keys(TOKENS) as (keyof RoomTheme)[]
  const style = getComputedStyle(document.documentElement)
  const canvas = document.createElement('canvas')
  canvas.width = names.length
  canvas.height = 1
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  for (const [x, name] of names.entries()) {
    context.fillStyle = style.getPropertyValue(`--color-${TOKENS[name]}`)
    context.fillRect(x, 0, 1, 1)
  }
  const { data } = context.getImageData(0, 0, names.length, 1)
  const hex = (x: number) =>
    [...data.subarray(x * 4, x * 4 + 3)].map((part) => part.toString(16).padStart(2, '0')).join('')
  return Object.fromEntries(names.map((name, x) => [name, `#${hex(x)}`])) as RoomTheme
}

export const themeKeyOf = (theme: RoomTheme): string => Object.values(theme).join()

/** Another one whenever a colour changes, also by an edit of the theme that is shown. */
export function useRoomTheme(): RoomTheme {
  const [theme, setTheme] = useState(readRoomTheme)
  useEffect(
    () =>
      subscribeAppliedTheme(() => {
        const next = readRoomTheme()
        setTheme((shown) => (themeKeyOf(shown) === themeKeyOf(next) ? shown : next))
      }),
    [],
  )
  return theme
}
