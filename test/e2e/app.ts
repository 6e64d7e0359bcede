import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Locator } from 'playwright-core'
import { inject, onTestFinished } from 'vitest'
import { createHome, type Launched, type LaunchOptions, launch } from '../../dev/launch'
import { gone, listProcesses } from '../processes'

export type AppOptions = Omit<LaunchOptions, 'appDir'>

export interface App extends Launched {
  /** Presses a button of the dialog that the shell shows over the page. */
  answer(button: string): Promise<void>
  /** Picks a path in the shell's file dialog. */
  choosePath(path: string): Promise<void>
  /** Every process that the application has started, down to the last grandchild. */
  processes(): number[]
  /** Quits as a person would and fails when anything stays behind. */
  close(): Promise<void>
}

/** Whoever got the data directory with the environment or on the command line is ours. */
export const processesOf = (dataDir: string): number[] =>
  listProcesses()
    .filter(({ command, env }) =>
      [command, ...Object.values(env)].some((text) => text.includes(dataDir)),
    )
    .map(({ pid }) => pid)
    .filter((pid) => pid !== process.pid)

const shellDialog = ({ page }: Launched): Locator => page.locator('dialog[aria-label]')

/** A home of its own with a project folder in it. */
export function createProject(files: Record<string, string> = {}, name = 'project') {
  const home = createHome()
  const folder = join(home, name)
  mkdirSync(folder)
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  return { home, folder }
}

/** Starts the application for one test, which ends it in any case. */
export async function openApp(options: AppOptions = {}): Promise<App> {
  const launched = await launch({ ...options, appDir: inject('appDir') })
  const { dataDir } = launched
  let closed: Promise<void> | undefined

  async function close(): Promise<void> {
    const started = processesOf(dataDir)
    await launched.end()
    await Promise.all([...started, ...processesOf(dataDir)].map((pid) => gone(pid)))
  }

  const app: App = {
    ...launched,
    processes: () => processesOf(dataDir),
    async answer(button) {
      const { page } = launched
      const click = shellDialog(launched).getByRole('button', { name: button, exact: true }).click()
      await click.catch((error) => {
        // An answer that ends the application may do so before the click is reported.
        if (!page.isClosed()) throw error
      })
    },
    async choosePath(path) {
      const dialog = shellDialog(launched)
      await dialog.getByRole('textbox', { name: 'Path' }).fill(path)
      await dialog.getByRole('textbox', { name: 'Path' }).press('Enter')
    },
    close() {
      closed ??= close()
      return closed
    },
  }
  onTestFinished(() => app.close())
  return app
}
