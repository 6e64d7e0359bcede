/*
 * Draws name plates and stage badges on canvases and shows them as sprites. createLabels ties the
 * drawing to one theme and hands out shared textures, labelSprite makes a sprite for one, and
 * showLabel swaps the texture later. Each texture carries its aspect in userData, from which the
 * sprite's width follows. Textures live until dispose is called on the labels, whatever happens to
 * the sprites.
 */
import { CanvasTexture, Sprite, SpriteMaterial, SRGBColorSpace, type Texture } from 'three'
import { TEAM_ROOM } from '../model/floor-plan'
import type { RoomTheme } from '../room-theme'
import { shared } from './shared-parts'

const FAMILIES =
  '-apple-system, "Segoe UI", "Microsoft YaHei", system-ui, sans-serif, "Noto Sans SC Variable"'
/** Plates are small from afar, so a name is as large as it can be, if need be on two lines. */
const LABEL_SIZES = { oneLine: 54, twoLines: 42, long: 30, least: 18 }
const BADGE_FONT = `700 46px ${FAMILIES}`

/**
 * Text starts at 54, right of the dot that ends at 42, and may reach 362, which leaves 22 at the
 * right edge.
 */
const PLATE = { width: 384, height: 104, textAt: 54, textWidth: 308 }
const BADGE_SIZE = 96

export type Labels = ReturnType<typeof createLabels>

/** In the colours of one theme. Each text is drawn once for all who show it. */
export function createLabels(theme: RoomTheme) {
  const nameplate = shared((name: string, color: string) => drawNameplate(name, color, theme))
  const badge = shared((id: string, status: string) => drawStageBadge(id, status, theme))
  return {
    nameplate,
    badge,
    dispose() {
      nameplate.dispose()
      badge.dispose()
    },
  }
}

/** Seen in front of everything else. */
export function labelSprite(texture: Texture, height: number): Sprite {
  const sprite = new Sprite(
    new SpriteMaterial({
      map: texture,
      depthTest: false,
      depthWrite: false,
      transparent: true,
      toneMapped: false,
    }),
  )
  // Without a depth test the order of drawing decides what is on top, so labels come late.
  sprite.renderOrder = 10
  showLabel(sprite, texture, height)
  return sprite
}

/**
 * Takes textures made by drawn, since others lack the aspect. A plate of 384 by 104 at height 0.36
 * becomes about 1.33 wide.
 */
export function showLabel(sprite: Sprite, texture: Texture, height: number): void {
  sprite.material.map = texture
  sprite.scale.set(height * texture.userData.aspect, height, 1)
}

function drawNameplate(name: string, color: string, theme: RoomTheme): Texture {
  const { width, height, textAt } = PLATE
  return drawn(width, height, (context) => {
    context.beginPath()
    context.roundRect(2, 2, width - 4, height - 4, 20)
    context.fillStyle = withAlpha(theme.app, 0.92)
    context.fill()
    context.lineWidth = 3
    context.strokeStyle = withAlpha(color, 0.85)
    context.stroke()

    context.beginPath()
    context.arc(34, height / 2, 8, 0, 2 * Math.PI)
    context.fillStyle = color
    context.fill()

    context.textBaseline = 'middle'
    context.fillStyle = theme.primary
    // This also leaves the context's font at the size returned, which fillText relies on.
    const { lines, size } = fittingText(context, name)
    for (const [index, line] of lines.entries()) {
      // Centres the lines: two at size 42 go 22.05 above and below the middle, a single one stays
      // on it.
      const below = (index - (lines.length - 1) / 2) * size * 1.05
      context.fillText(line, textAt, height / 2 + 1 + below)
    }
  })
}

/** What is too long even when it is small and cut ends with the plate. */
function fittingText(context: CanvasRenderingContext2D, name: string) {
  const { oneLine, twoLines, long, least } = LABEL_SIZES
  // Measuring needs the font set, so each try changes the context.
  const fitsAt = (size: number, lines: string[]) => {
    context.font = `600 ${size}px ${FAMILIES}`
    return lines.every((line) => context.measureText(line).width <= PLATE.textWidth)
  }
  const halves = inHalves(name)
  // From 54 down to 30 the whole name is tried first; from 42 on, two lines are tried at the same
  // size before going smaller.
  for (let size = oneLine; size >= long; size -= 2) {
    if (fitsAt(size, [name])) return { lines: [name], size }
    if (size <= twoLines && fitsAt(size, halves)) return { lines: halves, size }
  }
  let text = name
  for (let size = long - 2; size >= least; size -= 2) {
    if (fitsAt(size, [text])) return { lines: [text], size }
    // Each cut drops two characters and adds the ellipsis, which the next cut takes off again: 40
    // letters become 38, then 37, while the font shrinks too.
    text = `${text.slice(0, Math.max(3, text.length - 2))}…`
  }
  return { lines: [text], size: least }
}

/** At the space nearest to the middle. */
function inHalves(name: string): string[] {
  const spaces = [...name.matchAll(/ /g)].map(({ index }) => index)
  const distance = (at: number) => Math.abs(at - name.length / 2)
  // "Lead Code Reviewer" has spaces at 4 and 9 and its middle at 9, so it splits after "Code". In
  // a tie the earlier space wins, as the sort is stable.
  const [middle] = spaces.sort((a, b) => distance(a) - distance(b))
  return middle === undefined ? [name] : [name.slice(0, middle), name.slice(middle + 1)]
}

function drawStageBadge(id: string, status: string, theme: RoomTheme): Texture {
  const isRunning = status === 'in_progress'
  return drawn(BADGE_SIZE, BADGE_SIZE, (context) => {
    context.beginPath()
    context.roundRect(4, 4, BADGE_SIZE - 8, BADGE_SIZE - 8, 18)
    context.fillStyle = isRunning ? TEAM_ROOM.accent : withAlpha(theme.elevated, 0.95)
    context.fill()
    context.lineWidth = 2
    context.strokeStyle = withAlpha(theme['border-strong'], 0.9)
    context.stroke()

    context.font = BADGE_FONT
    context.textAlign = 'center'
    context.textBaseline = 'middle'
    context.fillStyle = isRunning ? theme.app : theme.secondary
    // The last argument squeezes a long id into 80 pixels instead of letting it run over the edge.
    context.fillText(`#${id}`, BADGE_SIZE / 2, BADGE_SIZE / 2 + 2, BADGE_SIZE - 16)
  })
}

function drawn(
  width: number,
  height: number,
  draw: (context: CanvasRenderingContext2D) => void,
): Texture {
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  const context = canvas.getContext('2d')
  // Without a context the texture stays blank but still has its size and aspect.
  if (context) draw(context)
  const texture = new CanvasTexture(canvas)
  // Canvas colours are sRGB; unmarked, they would be taken as linear and look too pale.
  texture.colorSpace = SRGBColorSpace
  texture.anisotropy = 4
  texture.userData.aspect = width / height
  return texture
}

/**
 * Expects "#" and six digits: "#112233" at 0.92 gives 235, so "#112233eb". Padding keeps small
 * values at two digits.
 */
const withAlpha = (hexColor: string, alpha: number) =>
  `${hexColor}${Math.round(alpha * 255)
    .toString(16)
    .padStart(2, '0')}`
