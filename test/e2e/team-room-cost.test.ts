import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { expect, test } from 'vitest'
import { settled } from '../../dev/conversation'
import { buildRoom, handoffBetween } from '../../ui/features/teams/room/model/room-model'
import type { createTeamRoomScene } from '../../ui/features/teams/room/scene/room-scene'
import { eventually } from '../eventually'
import { openApp } from './app'
import { saveTeam } from './live-team'
import { colorsAt, lookAt, watchRoom } from './room-probe'

declare const scene: { createTeamRoomScene: typeof createTeamRoomScene }

const ROLES = ['Scout', 'Smith', 'Tester', 'Writer', 'Planner', 'Reviewer']

/** The room's drawing alone, as a script that names it `scene`. */
async function sceneScript(): Promise<string> {
  const entry = fileURLToPath(
    new URL('../../ui/features/teams/room/scene/room-scene.ts', import.meta.url),
  )
  const [bundle] = (await build({
    configFile: false,
    logLevel: 'warn',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry, formats: ['iife'], name: 'scene' } },
  })) as Rolldown.RolldownOutput[]
  return bundle!.output[0].code
}

test('six people cost few draw calls, and equal news nothing', { timeout: 120_000 }, async () => {
  const { page } = await openApp({ env: { VELL_SHELL_SOFTWARE_3D: '1' } })
  const tasks = ROLES.map((owner, index) => ({
    id: String(index + 1),
    owner,
    subject: 'Work',
    status: index === 0 ? ('completed' as const) : ('in_progress' as const),
  }))
  const members = ROLES.map((owner) => ({ owner, roleName: owner, status: 'running' as const }))
  const { agents, progress } = buildRoom(members, tasks)
  await page.evaluate(`${await sceneScript()}; window.scene = scene`)
  const { calls, made } = await page.evaluate(
    (room) => {
      const counts = { calls: 0, made: 0 }
      const count = (what: keyof typeof counts, pattern: RegExp) => {
        const gl = WebGL2RenderingContext.prototype as unknown as Record<string, CallableFunction>
        for (const name of Object.keys(gl).filter((key) => pattern.test(key))) {
          const original = gl[name]!
          gl[name] = function (this: unknown, ...args: unknown[]) {
            counts[what]++
            return Reflect.apply(original, this, args)
          }
        }
      }
      count('calls', /^draw(Elements|Arrays)/)
      count('made', /^create(Buffer|Texture)$/)
      const surface = document.createElement('canvas')
      const colors =
        'app surface surface-hover elevated border-strong primary secondary dim faint success warning error accent-fg'
      const theme = Object.fromEntries(colors.split(' ').map((name) => [name, '#406080'])) as never
      const data = { ...room, reducedMotion: false, theme }
      const shown = scene.createTeamRoomScene(surface, data)
      shown.resize(300, 200)
      shown.frame(0)
      const { calls, made } = counts
      for (let update = 1; update <= 100; update++) {
        shown.update({ ...structuredClone(data), theme })
        if (update % 20 === 0) shown.frame(update)
      }
      shown.dispose()
      return { calls, made: counts.made - made }
    },
    { agents, progress, handoff: handoffBetween(agents, tasks) },
  )
  expect(calls).toBeGreaterThan(300)
  expect(calls).toBeLessThanOrEqual(800)
  expect(made).toBe(0)
})

/** From the press of a key to the picture that shows it: the median of many. */
async function typingTime(page: Page): Promise<number> {
  await page.keyboard.press('ControlOrMeta+k')
  await page.getByRole('dialog').getByRole('combobox').waitFor()
  await page.evaluate(() => {
    const times: number[] = []
    const observer = new PerformanceObserver((list) => {
      const keys = list.getEntries().filter(({ name }) => name === 'keydown')
      times.push(...keys.map(({ duration }) => duration))
    })
    // Those below the least threshold there is don't show up.
    observer.observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit)
    Object.assign(window, { times })
  })
  const text = 'show the settings of this'
  await page.keyboard.type(text, { delay: 80 })
  await settled(page)
  const slow = (await page.evaluate('times')) as number[]
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const quick = Array.from({ length: text.length - slow.length }, () => 16)
  return [...quick, ...slow].sort((a, b) => a - b)[Math.floor(text.length / 2)]!
}

/** How many frames the page asks for in half a second. */
const framesAsked = (page: Page) =>
  page.evaluate(async () => {
    const { requestAnimationFrame } = window
    let count = 0
    window.requestAnimationFrame = (callback) => {
      count++
      return requestAnimationFrame(callback)
    }
    await new Promise((resolve) => setTimeout(resolve, 500))
    window.requestAnimationFrame = requestAnimationFrame
    return count
  })

test('an empty room rests, and typing over a full one is as quick as elsewhere', {
  timeout: 120_000,
}, async () => {
  const { page } = await openApp({ env: { VELL_SHELL_SOFTWARE_3D: '1' } })
  await page.getByRole('button', { name: 'Team', exact: true }).first().click()
  await page.getByRole('img', { name: /0 teammates/ }).waitFor()
  await eventually(async () => expect(await framesAsked(page)).toBe(0))
  await page.getByRole('button', { name: 'Home', exact: true }).first().click()

  await saveTeam(page, 'Pair', ROLES.slice(0, 2))
  const squadId = await saveTeam(page, 'Crew', ROLES)
  await page.getByRole('button', { name: 'Team', exact: true }).first().click()
  await page.getByRole('tab', { name: 'Roles' }).click()
  const elsewhere = await typingTime(page)

  await watchRoom(page)
  await page.getByRole('tab', { name: 'Dashboard' }).click()
  await page.getByRole('combobox', { name: 'Team shown' }).selectOption(squadId)
  await page.getByRole('img', { name: /6 teammates/ }).waitFor()
  await colorsAt(page, [], 3)
  await lookAt(page, [])
  const overRoom = await typingTime(page)
  const drawn = await page.evaluate(() => window.room.frames.length)
  // A slow room rests meanwhile. Then only the rest of the machine holds up a key.
  if (drawn > 0) expect(overRoom).toBeLessThan(Math.max(50, 1.5 * elsewhere))
})
