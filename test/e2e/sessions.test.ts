import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { type AgentScript, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { openStore } from '../../ui/store/testing'
import { eventually } from '../eventually'
import { openApp } from './app'
import { answersOf, forwardPushes } from './main-bridge'

/** The application on an empty folder, with the page's store in the test's own hands. */
async function openPage(script: AgentScript, folder = createHome(), env = {}) {
  const app = await openApp({ folder, env: { ...scriptEnv(script), ...env } })
  const page = await openStore(answersOf(app))
  await forwardPushes(app, page.bridge)
  const { subscribeToPushes } = await import('../../ui/store/subscriptions')
  subscribeToPushes()
  page.set({
    vellStatus: 'stopped',
    sessionRuntimes: {},
    activeSessionRuntimeId: null,
    sessionState: null,
  })
  await page.get().loadWorkspaces()
  return page
}

test('an edited prompt goes on from a fork, in the same tab; closing that shows the other', async () => {
  const page = await openPage({ on: { prompt: [{ run: [{ say: 'Yes.' }] }] } })
  const idle = () => eventually(() => expect(page.get().isStreaming).toBe(false))
  await page.get().createNewSession()
  await page.get().sendPrompt('other')
  await idle()
  await page.get().createNewSession()
  for (const text of ['one', 'two']) {
    await page.get().sendPrompt(text)
    await idle()
  }
  const edited = page.get().messages.findLast(({ role }) => role === 'user')!
  expect(await page.get().editAndResend(edited.id, 'three')).toBe(true)
  await idle()
  await eventually(() =>
    expect(page.contents()).toEqual([
      'user: one',
      'assistant: Yes.',
      'user: three',
      'assistant: Yes.',
    ]),
  )
  await eventually(() => expect(page.get().sessionState?.sessionName).toBe('one (edited)'))

  const runtimeId = page.get().activeSessionRuntimeId!
  // While it works, closing asks first.
  await eventually(() =>
    expect(page.get().sessionRuntimes[runtimeId]?.activity).not.toBe('working'),
  )
  await page.get().closeSessionTab(runtimeId)
  await eventually(() => expect(page.contents()[0]).toBe('user: other'))
})

test('deleting the shown session trashes its file, shows the next one and keeps its numbers', async () => {
  const folder = createHome()
  const [bin, trashed] = [join(folder, 'bin'), join(folder, 'trashed')]
  for (const path of [bin, trashed]) mkdirSync(path)
  writeFileSync(join(bin, 'trash'), `#!/bin/sh\nmv "$1" '${trashed}'\n`)
  chmodSync(join(bin, 'trash'), 0o755)
  const env = { PATH: `${bin}:${process.env.PATH}` }
  const page = await openPage({ on: { prompt: [{ run: [{ say: 'Yes.' }] }] } }, folder, env)
  for (const text of ['stays', 'goes']) {
    await page.get().createNewSession()
    await page.get().sendPrompt(text)
    await eventually(() => expect(page.contents()).toContain('assistant: Yes.'))
    await eventually(() => expect(page.get().isStreaming).toBe(false))
  }
  const countMessages = async () =>
    (await window.vellDesktop.activity.getStats()).ranges['7'].messages
  expect(await countMessages()).toBe(4)

  const shown = await eventually(async () => {
    await page.get().refreshSessionList()
    const listed = page.get().sessionList.find(({ preview }) => preview === 'goes')
    expect(listed).toBeDefined()
    return listed!
  })
  expect(await page.get().deleteSession(shown)).toMatchObject({ ok: true, method: 'trash' })
  expect(existsSync(shown.path)).toBe(false)
  expect(existsSync(join(trashed, basename(shown.path)))).toBe(true)
  await eventually(() => expect(page.contents()[0]).toBe('user: stays'))
  expect(page.get().sessionList.map(({ preview }) => preview)).toEqual(['stays'])
  expect(await countMessages()).toBe(4)
})
