import { Color } from 'three'
import type { RoomTheme } from '../room-theme'

export type RoomPalette = ReturnType<typeof roomPalette>

/** Mixed as light mixes. */
export function toward(color: string, target: string, amount: number): string {
  return `#${new Color(color).lerp(new Color(target), amount).getHexString()}`
}

/** Furniture keeps its colour; the room itself follows the theme. */
export function roomPalette(theme: RoomTheme, accent: string, accentSoft: string) {
  return {
    floor: toward(theme.app, '#41505f', 0.55),
    base: toward(theme.surface, '#2b333d', 0.45),
    wall: toward(theme.surfaceHover, '#8b98a8', 0.42),
    baseboard: toward(theme.surface, '#59636f', 0.5),
    deskTop: '#e9e2d6',
    deskEdge: '#cfc6b8',
    metal: theme.elevated,
    metalLight: theme.borderStrong,
    chair: '#3d4552',
    screen: accentSoft,
    wood: '#d9bb92',
    paper: theme.surfaceHover,
    accent,
    accentGlow: accentSoft,
    success: theme.success,
  }
}
