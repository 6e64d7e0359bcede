import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { buildIfChanged } from '../../fresh-build'
import { createHome, launch } from '../../launch'
import { ROOT } from '../../root'
import { watchPage } from './chat-watch'

/**
 * Starts the application with an agent that follows a script, watches its page and sends the first
 * prompt. The script waits for the file that it is made with until `go` is called.
 */
export async function openScripted(
  run: (go: { wait: { file: string } }) => object[],
  watchers: (() => void)[] = [],
) {
  await buildIfChanged()
  const home = createHome()
  const script = join(home, 'script.json')
  const file = join(home, 'go')
  writeFileSync(script, JSON.stringify({ on: { prompt: [[{ run: run({ wait: { file } }) }]] } }))
  const app = await launch({
    appDir: ROOT,
    home,
    folder: home,
    settings: { openToHomeOnLaunch: false },
    env: { VELL_AGENT_SCRIPT: script },
  })
  await prepare(app.page, watchers).catch(async (error) => {
    await app.end()
    throw error
  })
  return { ...app, composer: composerOf(app.page), go: () => writeFileSync(file, '') }
}

const composerOf = (page: Page) => page.locator('textarea:visible').last()

async function prepare(page: Page, watchers: (() => void)[]): Promise<void> {
  // The name helper of the tool that compiles these files.
  await page.addInitScript('globalThis.__name = (named) => named')
  for (const watch of [watchPage, ...watchers]) await page.addInitScript(watch)
  await page.reload()
  await composerOf(page).fill('Go')
  await composerOf(page).press('Enter')
}
