import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type AgentScript, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import type { WorkspaceActivationIntent } from '../../shared/types/workspace'
import { eventually } from '../eventually'
import { openApp } from './app'
import { keepNotifications } from './desktop-notifications'

declare global {
  var intents: WorkspaceActivationIntent[]
}

test('a turn that ends in another workspace is notified, and a click leads there', async () => {
  const home = createHome()
  const until = (name: string) => ({ wait: { file: join(home, name) } })
  const script: AgentScript = {
    on: {
      prompt: [
        [
          { run: [{ say: 'Working.' }, until('go on'), { fail: 'overloaded' }] },
          { send: { type: 'auto_retry_start', attempt: 1, maxAttempts: 3 } },
          { wait: 1000 },
          { run: [{ say: 'Done.' }] },
          { send: { type: 'auto_retry_end', success: true } },
        ],
        [{ run: [until('fail'), { fail: 'overloaded' }] }],
      ],
    },
  }
  const { page, dataDir } = await openApp({ home, folder: home, env: scriptEnv(script) })

  const notifications = await keepNotifications(page)
  await page.evaluate(() => {
    globalThis.intents = []
    window.vellDesktop.onActivateWorkspace((intent) => intents.push(intent))
  })

  const [background, other] = await page.evaluate(async (folder) => {
    const { workspace } = window.vellDesktop
    const first = await workspace.getActive()
    await workspace.startVell(first!.id, { cwd: folder })
    return [first!, await workspace.create('other', `${folder}/data`)]
  }, home)
  const promptAndLeave = () =>
    page.evaluate(
      async ([first, second]) => {
        const { workspace, commands } = window.vellDesktop
        await workspace.setActive(first)
        await commands.prompt('go')
        await workspace.setActive(second)
      },
      [background.id, other.id] as const,
    )
  const told = (outcome: string) => ({
    title: background.name,
    body: `Vell ${outcome}. Click to open the finished session.`,
  })
  const done = told('finished working')

  await promptAndLeave()
  writeFileSync(join(home, 'go on'), '')
  await eventually(async () => expect(await notifications.shown()).toEqual([done]))
  await promptAndLeave()
  writeFileSync(join(home, 'fail'), '')
  const failed = told('stopped with an error')
  await eventually(async () => expect(await notifications.shown()).toEqual([done, failed]))

  await notifications.clickFirst()
  await eventually(async () =>
    expect(await page.evaluate(() => intents)).toMatchObject([
      { workspaceId: background.id, sessionPath: expect.any(String) },
    ]),
  )

  await notifications.failFirst()
  await eventually(() =>
    expect(readFileSync(join(dataDir, 'app-log.jsonl'), 'utf8')).toContain(
      'did not show a notification',
    ),
  )
})
