import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { qorAgent, scriptEnv } from '../../dev/agent/testing'
import { converse } from '../../dev/conversation'
import { eventually } from '../eventually'
import { type AppOptions, createProject, openApp } from './app'

/** For the tests that start the application twice. */
const TWO_STARTS = { timeout: 120_000 }
const HEADER = '{"type":"session","id":"h"}\n'
const MESSAGE = '{"type":"message","id":"m","message":{"role":"user","content":"Wait!"}}\n'

const openChat = (options: AppOptions) =>
  openApp({ ...options, settings: { openToHomeOnLaunch: false, ...options.settings } })

const listRuntimes = (page: Page) => page.evaluate(() => window.vellDesktop.session.listRuntimes())

/** The file of the session that is shown, once its agent runs. */
const shownFile = (page: Page) =>
  eventually(async () => {
    const shown = (await listRuntimes(page)).find(({ active }) => active)
    expect(shown).toMatchObject({ status: 'running', sessionPath: expect.any(String) })
    return { runtimeId: shown!.runtimeId, path: shown!.sessionPath!, pid: shown!.pid! }
  })

test('after a restart the last session with content goes on', TWO_STARTS, async () => {
  const { home, folder } = createProject()
  const first = await openChat({ home, folder, keepHome: true })
  await converse(first.page, 'remember the milk')
  const { path } = await shownFile(first.page)
  await first.close()
  writeFileSync(join(dirname(path), 'newer-but-empty.jsonl'), HEADER)

  const { page } = await openChat({ home, folder })
  await page.getByRole('main').getByText('remember the milk').first().waitFor()
  await converse(page, 'and the bread')
  expect((await shownFile(page)).path).toBe(path)
  const texts = readFileSync(path, 'utf8')
  expect(texts).toMatch(/remember the milk.*and the bread/s)
})

test(
  'Qorvell goes on with the branch that was worked in last, not closed last',
  TWO_STARTS,
  async () => {
    const { home, folder } = createProject()
    const settings = {
      vellEngine: 'qor' as const,
      vellExecutablePath: await qorAgent(join(home, 'bin')),
    }
    const first = await openChat({ home, folder, settings, keepHome: true })
    for (const prompt of ['the milk', 'the bread']) await converse(first.page, prompt)
    const original = await shownFile(first.page)
    await first.page.getByText('the bread', { exact: true }).last().hover()
    await first.page.getByRole('button', { name: 'Branch from here' }).last().dblclick()
    await first.page.getByText('Branched from: "the bread"').waitFor()
    await converse(first.page, 'the cheese')
    const { path } = await shownFile(first.page)
    await first.close()
    expect(readFileSync(path, 'utf8')).toMatch(/the milk.*the cheese/s)
    expect(readFileSync(path, 'utf8')).not.toContain('the bread')
    appendFileSync(original.path, '{"type":"custom","customType":"session_exit"}\n')

    const { page } = await openChat({ home, folder, settings })
    expect((await shownFile(page)).path).toBe(path)
  },
)

test('a new tab takes its untouched file with it, and leaves one with a late message', async () => {
  // Agents that take their time to end.
  const { page } = await openChat({ ...createProject(), env: scriptEnv({ stubborn: true }) })
  const openTab = async () => {
    const { runtimeId } = await page.evaluate(() => window.vellDesktop.session.createNew())
    const tab = await eventually(async () => {
      const shown = await shownFile(page)
      expect(shown.runtimeId).toBe(runtimeId)
      return shown
    })
    mkdirSync(dirname(tab.path), { recursive: true })
    writeFileSync(tab.path, HEADER)
    return tab
  }
  const close = (runtimeId: string) =>
    page.evaluate((id) => window.vellDesktop.session.closeRuntime(id), runtimeId)

  const untouched = await openTab()
  expect(await close(untouched.runtimeId)).toMatchObject({ empty: true, deleted: true })
  expect(existsSync(untouched.path)).toBe(false)

  const late = await openTab()
  const closing = close(late.runtimeId)
  // The tab is gone, its agent not yet.
  await eventually(async () => {
    const open = (await listRuntimes(page)).map(({ runtimeId }) => runtimeId)
    expect(open).not.toContain(late.runtimeId)
  })
  appendFileSync(late.path, MESSAGE)
  expect(await closing).toMatchObject({ empty: true, deleted: false })
  expect(readFileSync(late.path, 'utf8')).toBe(HEADER + MESSAGE)
})

test('tags and archive marks survive a kill, whatever their names', TWO_STARTS, async () => {
  const first = await openChat({ ...createProject(), keepHome: true })
  await first.page.evaluate(async () => {
    const { tags, session } = window.vellDesktop
    await tags.add('constructor', '#toString')
    await tags.add('constructor', 'constructor')
    await session.archive('hasOwnProperty')
  })
  first.process.kill('SIGKILL')
  await first.close()

  const { page } = await openChat({ home: first.home })
  const kept = await page.evaluate(async () => {
    const { tags, session } = window.vellDesktop
    const archived = Object.keys(await session.listArchived())
    return { all: await tags.getAll(), used: await tags.getAllUsed(), archived }
  })
  expect(kept).toEqual({
    all: { constructor: ['tostring', 'constructor'] },
    used: ['constructor', 'tostring'],
    archived: ['hasOwnProperty'],
  })
})

test('a stopped answer is back after a reload', async () => {
  const { home, folder } = createProject()
  const answer = { run: [{ say: 'Half an answer' }, { wait: 'forever' as const }] }
  const { page } = await openChat({
    home,
    folder,
    settings: { vellEngine: 'qor', vellExecutablePath: await qorAgent(join(home, 'bin')) },
    env: scriptEnv({ on: { prompt: [[answer]] } }),
  })
  const chat = page.getByRole('main')
  const composer = chat.getByRole('textbox')
  await composer.fill('go')
  await composer.press('Enter')
  await chat.getByText('Half an answer').waitFor()
  await composer.press('Escape')
  await eventually(async () => {
    const { path } = await shownFile(page)
    expect(readFileSync(path, 'utf8')).toContain('aborted')
  })
  await page.reload()
  await chat.getByText('Half an answer').waitFor()
})
