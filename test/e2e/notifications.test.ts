import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type AgentScript, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import type { WorkspaceActivationIntent } from '../../shared/types/workspace'
import { openApp } from './app'

/** What the page of this test keeps for it. */
interface Probe {
  notifications: (EventTarget & { title: string; body?: string })[]
  intents: WorkspaceActivationIntent[]
}
declare global {
  var probe: Probe
}

test('a turn that ends in another workspace is notified, and a click leads there', async () => {
  const home = createHome()
  const signal = join(home, 'go on')
  const script: AgentScript = {
    on: { prompt: [{ run: [{ say: 'Working.' }, { wait: { file: signal } }] }] },
  }
  const { page } = await openApp({ home, folder: home, env: scriptEnv(script) })

  // The desktop can't be read from here, so the notifications stay in the page.
  await page.evaluate(() => {
    const kept: Probe = { notifications: [], intents: [] }
    Object.assign(globalThis, {
      probe: kept,
      Notification: class extends EventTarget {
        body?: string
        constructor(
          readonly title: string,
          options: NotificationOptions,
        ) {
          super()
          this.body = options.body
          kept.notifications.push(this)
        }
      },
    })
    window.vellDesktop.onActivateWorkspace((intent) => kept.intents.push(intent))
  })

  const background = await page.evaluate(async (folder) => {
    const { workspace, commands } = window.vellDesktop
    const first = await workspace.getActive()
    await workspace.startVell(first!.id, { cwd: folder })
    await commands.prompt('go')
    const other = await workspace.create('other', `${folder}/data`)
    await workspace.setActive(other.id)
    return first!
  }, home)
  writeFileSync(signal, '')

  await vi.waitFor(
    async () =>
      expect(
        await page.evaluate(() => probe.notifications.map(({ title, body }) => ({ title, body }))),
      ).toEqual([
        {
          title: background.name,
          body: 'Vell finished working. Click to open the finished session.',
        },
      ]),
    20_000,
  )
  await page.evaluate(() => {
    probe.notifications[0]!.dispatchEvent(new Event('click'))
  })
  await vi.waitFor(
    async () =>
      expect(await page.evaluate(() => probe.intents)).toMatchObject([
        { workspaceId: background.id, sessionPath: expect.any(String) },
      ]),
    20_000,
  )
})
