import type { ChildProcess } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import { newestBuild } from '../bin/builds.js'
import { ended } from '../bin/ended.js'
import { standInOf } from '../bin/find-application.js'
import { startApplication } from '../bin/start-application.js'
import type { AppSettings } from '../shared/types/settings'
import { SITE_VARIABLE } from './practice-site/internet.js'
import { PRACTICE_AGENT, PRACTICE_SWITCHES } from './root'

export interface LaunchOptions {
  /** The built application, or the checkout for its last build. */
  appDir: string
  /** Opened as a workspace. */
  folder?: string
  settings?: Partial<AppSettings>
  env?: NodeJS.ProcessEnv
  /** Takes up what an earlier run left; else everything starts empty. */
  home?: string
  /** How long it runs before anybody looks: being watched from the first moment slows a start. */
  unwatchedMs?: number
  /** A command that runs the rest of its arguments, in surroundings that it makes. */
  through?: string[]
  /** Leaves the home folder to a later run. */
  keepHome?: boolean
}

export interface Launched {
  page: Page
  browser: Browser
  process: ChildProcess
  home: string
  dataDir: string
  /** All that the application printed so far. */
  output(): string
  /** Quits it and removes what it left, unless a later run wants it. */
  end(): Promise<void>
}

const START_TIMEOUT_MS = 40_000
const QUIT_TIMEOUT_MS = 15_000

/** A home folder of its own: no setting, session or key of the person at work gets in or out. */
export function createHome(): string {
  return mkdtempSync(join(tmpdir(), 'vell-corvane-'))
}

async function debugAddress(profileDir: string, child: ChildProcess): Promise<string> {
  const file = join(profileDir, 'DevToolsActivePort')
  const end = Date.now() + START_TIMEOUT_MS
  while (Date.now() < end && child.exitCode === null && child.signalCode === null) {
    const [port, path] = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : []
    if (path) return `ws://127.0.0.1:${port}${path}`
    await sleep(20)
  }
  throw new Error('The application opened no window')
}

async function applicationPage(browser: Browser): Promise<Page> {
  const context = browser.contexts()[0]!
  const page = context.pages()[0] ?? (await context.waitForEvent('page'))
  page.setDefaultTimeout(START_TIMEOUT_MS)
  // Without a listener Playwright would consent to every close before the application is asked.
  page.on('dialog', () => {})
  await page.waitForURL((url) => !/^(about|data|chrome):$/.test(url.protocol))
  await page.locator('#root > *').first().waitFor({ state: 'attached' })
  return page
}

/** Starts the built application over Chromium with a way in for a test or a tool. */
export async function launch(options: LaunchOptions): Promise<Launched> {
  const appDir = newestBuild(options.appDir) ?? options.appDir
  const home = options.home ?? createHome()
  const dataDir = join(home, 'data')
  mkdirSync(dataDir, { recursive: true })
  rmSync(join(dataDir, 'browser', 'DevToolsActivePort'), { force: true })
  const settingsFile = join(dataDir, 'settings.json')
  if (!existsSync(settingsFile)) {
    const vellExecutablePath = join(appDir, PRACTICE_AGENT)
    const settings = { language: 'en', vellExecutablePath, ...options.settings }
    writeFileSync(settingsFile, JSON.stringify(settings))
  }

  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = process.env
  const switches = options.env?.[SITE_VARIABLE] ? PRACTICE_SWITCHES : []
  const shell = [...(options.through ?? []), process.execPath, standInOf(appDir), ...switches]
  const child = startApplication(shell, appDir, {
    cwd: home,
    // With the channel it ends when we do, however that happens.
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: {
      ...env,
      HOME: home,
      USERPROFILE: home,
      XDG_CONFIG_HOME: join(home, '.config'),
      VELL_DESKTOP_USER_DATA_DIR: dataDir,
      VELL_DESKTOP_WORKSPACE: options.folder ?? '',
      VELL_SHELL_DEBUG_PORT: '0',
      // A quit waits for the last look-up of a name, and a busy name server loses some.
      RES_OPTIONS: 'timeout:1 attempts:1',
      ...options.env,
    },
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding('utf8').on('data', (text: string) => {
      output += text
    })
  }
  const exit = ended(child)
  let browser: Browser | undefined
  const end = async () => {
    child.kill()
    const deadline = setTimeout(() => child.kill('SIGKILL'), QUIT_TIMEOUT_MS)
    await exit
    clearTimeout(deadline)
    await browser?.close()
    if (!options.keepHome) rmSync(home, { recursive: true, force: true, maxRetries: 10 })
  }
  try {
    const address = await debugAddress(join(dataDir, 'browser'), child)
    if (options.unwatchedMs) await sleep(options.unwatchedMs)
    browser = await chromium.connectOverCDP(address)
    const page = await applicationPage(browser)
    return { page, browser, process: child, home, dataDir, output: () => output, end }
  } catch (error) {
    await end()
    throw new Error(`${error}\nThe application printed:\n${output}`)
  }
}
