import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launchChromium } from '../../shell/chromium'
import { buildIfChanged } from '../fresh-build'
import { createHome, launch } from '../launch'
import { ROOT } from '../root'
import { atMost, type Figure, median, toKnow } from './support/figures'

/** What an empty window costs on this machine. */
async function openEmptyWindow(): Promise<number> {
  const profileDir = mkdtempSync(join(tmpdir(), 'profile-'))
  const start = Date.now()
  const { process: child, devtools } = launchChromium({
    profileDir,
    url: 'data:text/html,empty',
    name: 'empty',
    width: 1400,
    height: 900,
    switches: [],
  })
  const opened = new Promise<void>((resolve) =>
    devtools.on('Target.attachedToTarget', () => resolve()),
  )
  await devtools.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'page' }],
  })
  await opened
  const elapsed = Date.now() - start
  const exit = once(child, 'exit')
  await devtools.send('Browser.close')
  await exit
  rmSync(profileDir, { recursive: true, force: true, maxRetries: 5 })
  return elapsed
}

/** What the page waits for before it first draws, in megabytes. */
function firstScript(): number {
  const folder = join(ROOT, 'dist', 'ui')
  const html = readFileSync(join(folder, 'index.html'), 'utf8')
  const scripts = [...html.matchAll(/(?:src|href)="([^"]+\.js)"/g)].map(([, path]) => path!)
  return scripts.reduce((sum, path) => sum + statSync(join(folder, path)).size, 0) / 1e6
}

async function openApplication(home: string): Promise<number> {
  const start = Date.now()
  const app = await launch({ appDir: ROOT, home, keepHome: true })
  const painted = await app.page.evaluate(async () => {
    for (;;) {
      const [paint] = performance.getEntriesByName('first-contentful-paint')
      if (paint) return performance.timeOrigin + paint.startTime
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
  })
  await app.end()
  return painted - start
}

export default async function measureStart(): Promise<Figure[]> {
  await buildIfChanged()
  const home = createHome()
  try {
    await openApplication(home)
    const full = []
    // Each against the empty window right before it, when the machine was as busy.
    const ratios = []
    for (let round = 0; round < 5; round++) {
      const emptyMs = await openEmptyWindow()
      const fullMs = await openApplication(home)
      full.push(fullMs)
      ratios.push(fullMs / emptyMs)
    }
    return [
      toKnow('ms until the page has painted', Math.min(...full)),
      atMost('of them over an empty window', median(ratios), 2),
      atMost('MB of script before the page draws', firstScript(), 0.95),
    ]
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  }
}
