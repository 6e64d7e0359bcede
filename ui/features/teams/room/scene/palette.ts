/*
 * Turns a theme into the colours of the room's materials, by pulling some theme colours toward
 * fixed greys and taking others as they are.
 */
import { Color } from 'three'
import { TEAM_ROOM } from '../model/floor-plan'
import type { RoomTheme } from '../room-theme'

export type RoomPalette = ReturnType<typeof roomPalette>

/** Mixed as light mixes. */
function toward(color: string, target: string, amount: number): string {
  // Color mixes in linear light and converts back: black halfway to white gives #bcbcbc, not
  // #808080. Amount 0 keeps the colour, 1 gives the target.
  return `#${new Color(color).lerp(new Color(target), amount).getHexString()}`
}

/** Furniture keeps its colour; the room itself follows the theme. */
export function roomPalette(theme: RoomTheme) {
  return {
    floor: toward(theme.app, '#41505f', 0.55),
    base: toward(theme.surface, '#2b333d', 0.45),
    wall: toward(theme['surface-hover'], '#8b98a8', 0.42),
    baseboard: toward(theme.surface, '#59636f', 0.5),
    deskTop: '#e9e2d6',
    deskEdge: '#cfc6b8',
    metal: theme.elevated,
    metalLight: theme['border-strong'],
    chair: '#3d4552',
    screen: TEAM_ROOM.accentSoft,
    wood: '#d9bb92',
    paper: theme['surface-hover'],
    accent: TEAM_ROOM.accent,
    accentGlow: TEAM_ROOM.accentSoft,
    success: theme.success,
  }
}
