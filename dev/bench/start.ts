/*
 * Measures how long the application takes to paint its first content, as a ratio to a window that
 * shows one word, and how much script its page loads first. The build is brought up to date before
 * anything else, since the empty application borrows its node_modules and firstScript reads its
 * files. Both applications pass through timeToPaint, which launches one, polls its page for the
 * paint entry and ends it.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { newestBuild } from '../../bin/builds.js'
import { buildIfChanged } from '../fresh-build'
import { createHome, launch } from '../launch'
import { CATALOGUES_CHUNK } from '../lazy-catalogues'
import { ROOT } from '../root'
import { atMost, type Figure, median, toKnow } from './support/figures'

const UNWATCHED_MS = 1500

/** The least that can be started: a window with a single word. */
function createEmptyApplication(appDir: string): void {
  const dist = join(appDir, 'dist')
  mkdirSync(dist)
  symlinkSync(
    join(newestBuild(ROOT)!, 'dist', 'node_modules'),
    join(dist, 'node_modules'),
    'junction',
  )
  writeFileSync(join(appDir, 'package.json'), '{ "type": "module", "main": "dist/main.js" }')
  writeFileSync(join(dist, 'index.html'), '<div id="root"><p>empty</p></div>')
  writeFileSync(
    join(dist, 'main.js'),
    `import { fileURLToPath } from 'node:url'
    import { app, BrowserWindow } from 'electron'
    app.setPath('userData', process.env.VELL_DESKTOP_USER_DATA_DIR)
    const page = fileURLToPath(new URL('index.html', import.meta.url))
    app.whenReady().then(() => new BrowserWindow({ width: 1400, height: 900 }).loadFile(page))`,
  )
}

/** What the page waits for before it first draws, in megabytes. Texts are not code to compile. */
function firstScript(): number {
  const folder = join(newestBuild(ROOT)!, 'dist', 'ui')
  const html = readFileSync(join(folder, 'index.html'), 'utf8')
  // Takes link targets as well as script sources, so preloaded chunks count too; stylesheets do
  // not match. The catalogue chunks are then left out by the start of their file name.
  const scripts = [...html.matchAll(/(?:src|href)="([^"]+\.js)"/g)]
    .map(([, path]) => path!)
    .filter((path) => !basename(path).startsWith(CATALOGUES_CHUNK))
  return scripts.reduce((sum, path) => sum + statSync(join(folder, path)).size, 0) / 1e6
}

/** Milliseconds until the window of an application shows something. */
async function timeToPaint(appDir: string, home: string): Promise<number> {
  const start = Date.now()
  const app = await launch({ appDir, home, keepHome: true, unwatchedMs: UNWATCHED_MS })
  const painted = await app.page.evaluate(async () => {
    for (;;) {
      const [paint] = performance.getEntriesByName('first-contentful-paint')
      // The sum is wall-clock time, which can be compared with Date.now() in this process. With a
      // start at 10,000, an origin at 10,400 and a paint at 250, the answer is 650 ms.
      if (paint) return performance.timeOrigin + paint.startTime
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
  })
  await app.end()
  return painted - start
}

export default async function measureStart(): Promise<Figure[]> {
  await buildIfChanged()
  const empty = mkdtempSync(join(tmpdir(), 'empty-'))
  const [emptyHome, home] = [createHome(), createHome()]
  try {
    createEmptyApplication(empty)
    // The first launch in each new home is not counted; the rounds below reuse both homes.
    await timeToPaint(empty, emptyHome)
    await timeToPaint(ROOT, home)
    const full = []
    // Each against the one-word window right before it, when the machine was as busy.
    const ratios = []
    for (let round = 0; round < 5; round++) {
      const wordMs = await timeToPaint(empty, emptyHome)
      const fullMs = await timeToPaint(ROOT, home)
      full.push(fullMs)
      // Of five ratios such as 1.2, 1.3, 1.3, 1.4 and 2.9 the median is 1.3, so one disturbed
      // round does not decide the figure.
      ratios.push(fullMs / wordMs)
    }
    return [
      toKnow('ms until the page has painted', Math.min(...full)),
      atMost('of them over a window that has painted a word', median(ratios), 1.5),
      atMost('MB of script before the page draws', firstScript(), 0.95),
    ]
  } finally {
    // Removing the empty application deletes only its link to node_modules, not the build's folder
    // behind it.
    for (const folder of [empty, emptyHome, home])
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
