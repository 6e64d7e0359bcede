import { expect, test } from 'vitest'
import { type AgentScript, scriptEnv } from '../../dev/agent/testing'
import { createHome } from '../../dev/launch'
import { isAlive } from '../processes'
import { openApp } from './app'

test('an agent that ignores SIGTERM does not outlive the application', async () => {
  const home = createHome()
  const script: AgentScript = {
    stubborn: true,
    start: [{ child: 'own group', stubborn: true }],
  }
  const app = await openApp({ home, folder: home, env: scriptEnv(script) })
  const status = await app.page.evaluate(() => window.vellDesktop.vell.start())
  expect(status.status).toBe('running')
  expect(isAlive(status.pid!)).toBe(true)
  // Fails when any process of the application is left.
  await app.close()
  expect(isAlive(status.pid!)).toBe(false)
})
