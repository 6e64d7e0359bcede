import { appLog } from '../../base/app-log'
import { mapWithConcurrency } from '../../base/map-with-concurrency'
import { WORKFLOW_SESSION_PREFIX } from '../../sessions/session-records'
import { boundedString, type Fields } from '../fields'
import { sessionFilesNewestFirst, workflowSessionsDir } from '../projects/folders'
import { readPersistedSession } from './persisted-sessions'
import type { SessionTranscript } from './session-transcript'

const MAX_TRANSCRIPT_FILES_SCANNED = 200
const MAX_WARNED_DIRS = 200
const PROMPT_MATCH_CHARS = 2000
const READ_CONCURRENCY = 4

export interface StepSession extends SessionTranscript {
  label: string
}

/** The sessions that are named for a run, looked for once on behalf of all its steps. */
export async function readStepSessions(cwds: string[], runId: string): Promise<StepSession[]> {
  const folders = [...new Set(cwds.map(workflowSessionsDir))]
  const files = (await Promise.all(folders.map(newestSessionFiles))).flat()
  const sessions = await mapWithConcurrency(files, READ_CONCURRENCY, readPersistedSession)
  const prefix = `${WORKFLOW_SESSION_PREFIX}${runId} `
  return sessions.flatMap((session) =>
    session?.sessionName.startsWith(prefix)
      ? [{ ...session, label: session.sessionName.slice(prefix.length).trim() }]
      : [],
  )
}

/** Rather none than another step's: labels and prompts may repeat within a run. */
export function findPersistedSession(
  sessions: StepSession[],
  entry: Fields,
  agentCount: number,
): StepSession | undefined {
  const needle = boundedString(entry.prompt, PROMPT_MATCH_CHARS)
  const hasPrompt = (session: StepSession) => !!needle && sessionCarriesPrompt(session, needle)
  const labelled = sessions.filter(({ label }) => label === entry.label)
  return (
    theOnly(labelled) ??
    theOnly(labelled.filter(hasPrompt)) ??
    theOnly(sessions.filter(hasPrompt)) ??
    (agentCount === 1 ? theOnly(sessions) : undefined)
  )
}

const theOnly = (sessions: StepSession[]) => (sessions.length === 1 ? sessions[0] : undefined)

const sessionCarriesPrompt = ({ firstUserText, history }: StepSession, needle: string) =>
  firstUserText.includes(needle) ||
  history.some(({ role, text }) => role === 'user' && text.includes(needle))

async function newestSessionFiles(folder: string): Promise<string[]> {
  const files = await sessionFilesNewestFirst(folder)
  if (files.length > MAX_TRANSCRIPT_FILES_SCANNED) warnScanTruncated(folder, files.length)
  return files.slice(0, MAX_TRANSCRIPT_FILES_SCANNED)
}

const truncationWarnedDirs = new Set<string>()

function warnScanTruncated(sessionDir: string, available: number): void {
  if (truncationWarnedDirs.has(sessionDir)) return
  if (truncationWarnedDirs.size >= MAX_WARNED_DIRS) truncationWarnedDirs.clear()
  truncationWarnedDirs.add(sessionDir)
  const scanned = MAX_TRANSCRIPT_FILES_SCANNED
  appLog.warn(
    'workflow-monitor',
    `Transcript scan covered the ${scanned} newest of ${available} session files`,
    { sessionDir, available, scanned },
  )
}
