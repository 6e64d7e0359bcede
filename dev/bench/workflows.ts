import { mkdirSync, rmSync, statSync } from 'node:fs'
import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { resolveWorkflowWorkspaces } from '../../main/workflows/projects/workflow-workspaces'
import { getWorkflowRun } from '../../main/workflows/runs/run-detail'
import { listWorkflowRuns } from '../../main/workflows/runs/run-list'
import { watchRequests } from '../../test/e2e/page-requests'
import { globalRunFolder, writeRun, writeSession } from '../../test/workflow-runs'
import { buildIfChanged } from '../fresh-build'
import { createHome, launch } from '../launch'
import { ROOT } from '../root'
import { atMost, type Figure, toKnow } from './support/figures'
import { countReads } from './support/read-counter'

const RUNS = 500
const SESSIONS = 200
const STEPS = 20
/** Long enough for the panel to look three times. */
const HIDDEN_MS = 3000

const agents = Array.from({ length: STEPS }, (_, id) => ({
  id,
  label: `step ${id}`,
  status: 'done',
}))

/** Answers the session files. Were the ordinary ones kept whole, they would overflow the cache. */
function createRuns(home: string, folder: string): string[] {
  for (let run = 0; run < RUNS; run++) {
    writeRun(globalRunFolder(home, folder), `run-${run}`, { agents })
  }
  const messages = Array.from({ length: 8 }, () => ({
    role: 'user',
    content: 'word '.repeat(4000),
  }))
  return Array.from({ length: SESSIONS }, (_, index) => {
    const name = index < STEPS ? `workflow:run-0 step ${index}` : `Talk ${index}`
    return writeSession(home, folder, `${1000 + index}_id${index}`, name, messages)
  })
}

/** Files that are read in one go pass by the other counter. */
function countWholeReads(): string[] {
  const paths: string[] = []
  const { readFile } = promises
  const counted = (...args: Parameters<typeof readFile>) => {
    paths.push(String(args[0]))
    return readFile(...args)
  }
  Object.assign(promises, { readFile: counted })
  syncBuiltinESMExports()
  return paths
}

async function measureReading(path: string, sessions: string[]): Promise<Figure[]> {
  const reads = countReads()
  const wholeReads = countWholeReads()
  const filesRead = () => reads.take().size + wholeReads.splice(0).length
  const workspaces = () => resolveWorkflowWorkspaces([{ id: 'ws', name: 'project', path }])
  const list = async () => listWorkflowRuns(await workspaces())
  const detail = async () => getWorkflowRun((await workspaces())[0]!, 'run-0')

  await list()
  const first = filesRead()
  const start = performance.now()
  await list()
  const pollMs = performance.now() - start
  const next = filesRead()

  // A poll and a press at the same moment.
  const [run] = await Promise.all([detail(), detail()])
  const bytes = reads.take()
  const times = sessions.map((file) => (bytes.get(file) ?? 0) / statSync(file).size)
  const found = run?.agents.filter(({ transcriptComplete }) => transcriptComplete).length ?? 0
  await detail()
  return [
    toKnow(`files read for the first list of ${RUNS} runs`, first),
    atMost('files read for an unchanged poll', next, 0),
    toKnow('ms for that poll', pollMs),
    atMost(
      `reads of any of ${SESSIONS} session files to open ${STEPS} steps`,
      Math.max(...times),
      1,
    ),
    atMost('steps left without their session', STEPS - found, 0),
    atMost('session files read for its next poll', reads.take().size, 0),
  ]
}

/** How many cards were drawn since the last call: React leaves on an element the props it last had. */
const drawnCards = (page: Page) =>
  page.evaluate(() => {
    const holder = window as { seenProps?: WeakSet<object> }
    holder.seenProps ??= new WeakSet()
    const seen = holder.seenProps
    const fresh = [...document.querySelectorAll('.workflow-run')]
      .map((card) => Object.entries(card).find(([key]) => key.startsWith('__reactProps'))![1])
      .filter((props) => !seen.has(props))
    for (const props of fresh) seen.add(props)
    return fresh.length
  })

async function measureDrawing(home: string, folder: string): Promise<Figure[]> {
  await buildIfChanged()
  const settings = { openToHomeOnLaunch: false }
  const app = await launch({ appDir: ROOT, home, folder, keepHome: true, settings })
  try {
    const { page } = app
    const requests = await watchRequests(page)
    const polls = () => requests.filter((request) => request.includes('workflow:list')).length
    await page.getByRole('button', { name: 'All Workflows' }).click()
    await page.getByText(`${RUNS} recorded`).waitFor()
    const first = await drawnCards(page)
    for (const wanted = polls() + 3; polls() < wanted; ) await page.waitForTimeout(100)
    const unchanged = await drawnCards(page)
    writeRun(globalRunFolder(home, folder), 'run-7', { agents, status: 'paused' })
    await page.getByText('1 active').waitFor()
    const changed = await drawnCards(page)
    await page.evaluate(() => void Object.defineProperty(document, 'hidden', { value: true }))
    await page.waitForTimeout(500)
    requests.length = 0
    await page.waitForTimeout(HIDDEN_MS)
    return [
      toKnow('cards drawn at first', first),
      atMost('cards drawn for unchanged polls', unchanged, 0),
      atMost('cards drawn after one run has changed', changed, 1),
      atMost('polls while the window is hidden', polls(), 0),
    ]
  } finally {
    await app.end()
  }
}

export default async function measureWorkflows(): Promise<Figure[]> {
  const home = createHome()
  try {
    const folder = join(home, 'project')
    mkdirSync(folder)
    const sessions = createRuns(home, folder)
    const drawing = await measureDrawing(home, folder)
    Object.assign(process.env, { HOME: home, VELL_CODING_AGENT_DIR: '' })
    return [...(await measureReading(folder, sessions)), ...drawing]
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 10 })
  }
}
