import type { Locator, Page } from 'playwright-core'
import { PerspectiveCamera, Vector3 } from 'three'
import { vi } from 'vitest'

export type Place = [u: number, height: number, v: number]
type Color = [red: number, green: number, blue: number]
export interface Point {
  x: number
  y: number
}

const EYE = new Vector3(8.9, 8.2, 9.5)
const LOOKED_AT = new Vector3(0, 0.6, 0)

/** Where a place in the room shows on the canvas; after a zoom the camera is that much closer. */
export async function pointOf(canvas: Locator, place: Place, zoom = 1): Promise<Point> {
  const { width, height } = (await canvas.boundingBox())!
  const camera = new PerspectiveCamera(40, width / height)
  camera.position.copy(EYE).sub(LOOKED_AT).divideScalar(zoom).add(LOOKED_AT)
  camera.lookAt(LOOKED_AT)
  camera.updateMatrixWorld()
  const { x, y } = new Vector3(...place).project(camera)
  return { x: ((x + 1) / 2) * width, y: ((1 - y) / 2) * height }
}

declare global {
  interface Window {
    room: {
      /** Of each frame the colours at the points. */
      frames: Color[][]
      points: Point[]
      /** Of the page's clock. */
      speed: number
    }
  }
}

/** From now on the page notes what the room draws, and its clock can be slowed down. */
export const watchRoom = (page: Page) =>
  page.evaluate(() => {
    const room: Window['room'] = { frames: [], points: [], speed: 1 }
    window.room = room
    const { flush } = WebGL2RenderingContext.prototype
    WebGL2RenderingContext.prototype.flush = function () {
      const pixel = new Uint8Array(4)
      const colors = room.points.map(({ x, y }): Color => {
        const fromBelow = Math.round(this.drawingBufferHeight - 1 - y)
        this.readPixels(Math.round(x), fromBelow, 1, 1, this.RGBA, this.UNSIGNED_BYTE, pixel)
        return [pixel[0]!, pixel[1]!, pixel[2]!]
      })
      room.frames.push(colors)
      flush.call(this)
    }
    const realNow = performance.now.bind(performance)
    let last = realNow()
    let shown = last
    performance.now = () => {
      const now = realNow()
      shown += (now - last) * room.speed
      last = now
      return shown
    }
  })

/** Looks at these points alone, from the next frame on. */
export const lookAt = (page: Page, points: Point[]) =>
  page.evaluate((wanted) => Object.assign(window.room, { points: wanted, frames: [] }), points)

/** The colours at the points, in the last of so many new frames. */
export async function colorsAt(page: Page, points: Point[], frames = 1): Promise<Color[]> {
  await lookAt(page, points)
  await page.waitForFunction((count) => window.room.frames.length >= count, frames)
  return page.evaluate(() => window.room.frames.at(-1)!)
}

/** Waits until something was drawn, and then nothing more. */
export async function roomIsStill(page: Page): Promise<void> {
  const count = () => page.evaluate(() => window.room.frames.length)
  let last = 0
  await vi.waitFor(
    async () => {
      const before = last
      last = await count()
      if (last === 0 || last > before) throw new Error('The room still moves')
    },
    { timeout: 60_000, interval: 700 },
  )
}
