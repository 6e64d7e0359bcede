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
  const signal = join(home, 'go on')
  const script: AgentScript = {
    on: { prompt: [{ run: [{ say: 'Working.' }, { wait: { file: signal } }] }] },
  }
  const { page, dataDir } = await openApp({ home, folder: home, env: scriptEnv(script) })

  const notifications = await keepNotifications(page)
  await page.evaluate(() => {
    globalThis.intents = []
    window.vellDesktop.onActivateWorkspace((intent) => intents.push(intent))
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

  await eventually(async () =>
    expect(await notifications.shown()).toEqual([
      {
        title: background.name,
        body: 'Vell finished working. Click to open the finished session.',
      },
    ]),
  )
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
