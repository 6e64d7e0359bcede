/*
 * Fills a temporary home with 5,000 session files and measures what listing, lineage and
 * statistics cost: at first, again with nothing changed, and after one file has grown. A single
 * counter records the reads of this process, and each take empties it, so the order of the steps
 * in measure decides which figure a read belongs to. The memory for counting the giants is
 * measured in forked children running this same module, one after another, away from what the
 * parent already holds.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { fileURLToPath } from 'node:url'
import { ActivityStatsStore } from '../../main/sessions/activity/activity-stats'
import { readSessionLineage } from '../../main/sessions/session-lineage'
import { listSessions } from '../../main/sessions/session-list'
import { atMost, type Figure, toKnow } from './support/figures'
import { peakMemory } from './support/peak-memory'
import { countReads } from './support/read-counter'
import { createSessionStore, GIANTS } from './support/session-store'

const KIB = 1024
const MIB = 1024 * KIB
const READER = 'read-largest-session'

const most = (reads: Map<string, number>) => Math.max(...reads.values())

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** What counting a giant among them adds to the peak of a process that does nothing else. */
async function peakOfReading(folder: string): Promise<number> {
  // With a small heap garbage is not left to pile up, and only what the work needs counts.
  const execArgv = [...process.execArgv, '--max-old-space-size=64']
  const child = fork(fileURLToPath(import.meta.url), [READER, folder], { execArgv })
  const ended = once(child, 'exit').then(() => {
    throw new Error('The measurement ended early')
  })
  // The child's message comes before its exit, so the answer wins the race. The later rejection of
  // ended is already handled by the race and does no harm.
  const [bytes] = await Promise.race([once(child, 'message'), ended])
  return bytes as number
}

if (process.argv[2] === READER) {
  const folder = process.argv[3]!
  const options = {
    sessionRoots: [folder],
    storePath: `${folder}.json`,
    modelsPath: `${folder}.yml`,
  }
  const before = process.memoryUsage.rss()
  await new ActivityStatsStore(options).refresh()
  const added = peakMemory() - before
  process.send?.(added, () => process.disconnect())
}

async function measure(home: string): Promise<Figure[]> {
  const vell = join(home, 'vell')
  const qor = join(home, 'qor')
  // Neither the list nor the statistics store below is handed these folders, so the environment
  // must name them before the first call.
  Object.assign(process.env, { VELL_CODING_AGENT_DIR: vell, QOR_CODING_AGENT_DIR: qor })
  const files = createSessionStore(vell, qor)
  const giant = files[GIANTS[0]!]!
  const reads = countReads()
  const list = () => listSessions([])

  const coldMs = await timed(list)
  const cold = reads.take()
  // Only their middle could still name them.
  for (const index of GIANTS) cold.delete(files[index]!)
  // Lineage and list each run once uncounted, and the take below throws their reads away. What
  // warm holds afterwards comes from repeated calls alone.
  await readSessionLineage()
  await list()
  reads.take()
  const warmMs = await timed(list)
  // Outside the timing but before the take: warmMs covers the list alone, while the count of files
  // covers both.
  await readSessionLineage()
  const warm = reads.take()
  const append = (file: string) => appendFileSync(file, '{"type":"label"}\n')
  append(giant)
  await list()
  const appended = reads.take()

  const stats = new ActivityStatsStore({
    storePath: join(home, 'stats.json'),
    modelsPath: join(home, 'models.json'),
  })
  // The histogram records nanoseconds, hence the division by 1e6 below. A hold of 80 ms during a
  // scan of 2,000 ms gives 0.04, within the bound of 0.05.
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const scanMs = await timed(() => stats.refresh())
  delay.disable()
  const scanned = reads.take()
  await stats.refresh()
  const rescanned = reads.take()
  append(files[100]!)
  const nextMs = await timed(() => stats.computeStats())
  const changed = reads.take()
  // Awaited here because the caller deletes the folder with stats.json as soon as measure is done.
  await stats.flush()

  const peaks = []
  // A child reads the giant's whole folder. With 5,000 files over 200 folders that is 25 files: 7,
  // 207 and so on to 4807 for the first giant.
  for (const index of GIANTS) peaks.push(await peakOfReading(dirname(files[index]!)))

  return [
    toKnow('ms for the first list of 5,000 sessions', coldMs),
    atMost('of them read for it beside the nameless giants', cold.size, 100 - GIANTS.length),
    atMost('KiB read of any but the nameless giants', most(cold) / KIB, 288),
    toKnow('ms for the next list', warmMs),
    atMost('files read for the next list and lineage', warm.size, 0),
    atMost('files read after one has grown', appended.size, 1),
    atMost('KiB read of it, a session of 132 MiB', most(appended) / KIB, 512),
    toKnow('seconds for the first statistics', scanMs / 1000),
    toKnow('MiB read for them', [...scanned.values()].reduce((sum, size) => sum + size, 0) / MIB),
    atMost(
      'longest hold of the main thread meanwhile, over their time',
      delay.max / 1e6 / scanMs,
      0.05,
    ),
    atMost('files read for the next statistics', rescanned.size, 0),
    atMost('files read for them after one has grown', changed.size, 1),
    toKnow('ms for these', nextMs),
    atMost(
      'memory that the largest sessions take to count, over their size',
      Math.max(...peaks) / statSync(giant).size,
      0.75,
    ),
  ]
}

export default async function measureSessions(): Promise<Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'sessions-'))
  try {
    // The await matters: without it the finally block would delete the store while it is still
    // being measured.
    return await measure(home)
  } finally {
    rmSync(home, { recursive: true })
  }
}
