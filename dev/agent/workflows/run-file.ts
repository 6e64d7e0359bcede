/*
 * Stores workflow runs as JSON files below the user's home, in one folder per project, and loads
 * them again. Saving and loading build the path by the same function from the working folder and
 * the run's ID, so both must be given unchanged to find a run again. A setting in the same place
 * tells whether steps keep sessions.
 */
import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type {
  WorkflowAgentSummary,
  WorkflowHistoryEntry,
  WorkflowRunStatus,
  WorkflowTokenUsage,
} from '../../../shared/types/workflows'
import { parseRecord } from '../../../shared/values'

export interface StepRecord extends Omit<WorkflowAgentSummary, 'hasHistory'> {
  prompt: string
  history: WorkflowHistoryEntry[]
  result?: unknown
}

export interface RunRecord {
  runId: string
  workflowName: string
  sessionId: string
  status: WorkflowRunStatus
  pauseReason?: string | undefined
  resetHint?: string | undefined
  phases: string[]
  currentPhase?: string
  script: string
  logs: string[]
  agents: StepRecord[]
  startedAt: string
  updatedAt: string
  durationMs?: number
  tokenUsage?: WorkflowTokenUsage
  result?: unknown
}

const workflowHome = () => join(homedir(), '.vell', 'workflows')

function readRecord(path: string): Record<string, unknown> | null {
  return existsSync(path) ? parseRecord(readFileSync(path, 'utf8')) : null
}

/**
 * Nothing but a literal true turns it on; without a settings file it is off.
 */
export const keepsStepSessions = (): boolean =>
  readRecord(join(workflowHome(), 'settings.json'))?.persistAgentSessions === true

/**
 * For a folder "/work/My App!" the words are "my" and "app", which makes "my-app" plus 12 digits
 * of the hash. The hash covers the whole path and so keeps folders of the same name apart. A name
 * without usable characters becomes "project".
 */
function runPath(cwd: string, runId: string): string {
  const words =
    basename(cwd)
      .toLowerCase()
      .match(/[a-z0-9._-]+/g) ?? []
  const name =
    words
      .join('-')
      .replace(/^-+|-+$/g, '')
      .slice(0, 48) || 'project'
  const hash = createHash('sha256').update(cwd).digest('hex').slice(0, 12)
  // The ID may come straight from a typed command; basename drops any folders in it, so "../x"
  // ends up as "x.json" in this folder.
  return join(workflowHome(), 'projects', `${name}-${hash}`, 'runs', `${basename(runId)}.json`)
}

export const loadRun = (cwd: string, runId: string) =>
  readRecord(runPath(cwd, runId)) as RunRecord | null

/** The version before stays beside it as a backup. */
export function saveRun(cwd: string, run: RunRecord): void {
  const path = runPath(cwd, run.runId)
  run.updatedAt = new Date().toISOString()
  mkdirSync(dirname(path), { recursive: true })
  if (existsSync(path)) copyFileSync(path, `${path}.bak`)
  // The text goes to a second file first and is then renamed over the old one, so that a reader
  // doesn't meet a half-written run.
  writeFileSync(`${path}.tmp`, JSON.stringify(run, null, 2))
  renameSync(`${path}.tmp`, path)
}
