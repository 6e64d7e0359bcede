import type { RoomAvatar } from './types'

// People look the same in every theme.
const HAIRS = [
  '#2a221c',
  '#151515',
  '#5a3a22',
  '#8a5a33',
  '#c98d4a',
  '#3a7bd5',
  '#e0569a',
  '#6b4bd6',
  '#3fc1a8',
  '#ffb547',
  '#7fe3ff',
]
const SHIRTS = [
  '#ffc35c',
  '#fbe7c6',
  '#9ad1c4',
  '#7fd3ff',
  '#e9e4da',
  '#c9b8ff',
  '#a8e063',
  '#ff9a62',
  '#ff8fc0',
  '#ffd1e3',
  '#ffd38a',
  '#bdf2dc',
  '#ffe08a',
  '#efe3ff',
  '#c8e05a',
  '#3d4658',
  '#2f3a4a',
  '#c8553d',
]
const SKINS = ['#f6d5b8', '#eec39a', '#f3cfb0', '#d9a77c', '#f6d8be', '#f2cba6']
const HAIR_STYLES = 5

/** FNV-1a over the character codes. */
function seedHash(seed: string): number {
  let hash = 2166136261
  for (let index = 0; index < seed.length; index++) {
    hash = Math.imul(hash ^ seed.charCodeAt(index), 16777619)
  }
  return hash >>> 0
}

export function avatarFor(seed: string): RoomAvatar {
  const hash = seedHash(seed)
  const pick = (colors: string[], shift: number) => colors[(hash >>> shift) % colors.length]!
  return {
    hair: pick(HAIRS, 0),
    shirt: pick(SHIRTS, 8),
    skin: pick(SKINS, 16),
    hairStyle: (hash >>> 24) % HAIR_STYLES,
  }
}
