/*
 * Builds the full view of one run: its summary, script, arguments, result, logs and steps, with
 * texts and lists cut to fixed limits. The run record gives the steps, and the stored sessions of
 * the workspace's folders are matched to them. A step without a matching session falls back to the
 * history that the run captured.
 */
import { cutText } from '../../../shared/text/cut-text'
import type { WorkflowAgentDetail, WorkflowRunDetail } from '../../../shared/types/workflows'
import { isRecord, present } from '../../../shared/values'
import { MAX_SHOWN_ENTRIES } from '../../../shared/workflows/run-rules'
import { isString } from '../../base/arguments'
import { boundedString, jsonText, listValue } from '../fields'
import type { WorkflowWorkspace } from '../projects/workflow-workspaces'
import { boundedTranscript, MAX_ENTRY_CHARS, MAX_TRANSCRIPT_CHARS } from '../transcripts/history'
import {
  findPersistedSession,
  readStepSessions,
  type StepSession,
} from '../transcripts/step-sessions'
import { readRunRecord } from './run-file'
import {
  type AgentEntry,
  isAgentEntry,
  projectRun,
  summarizeAgent,
  summarizeRun,
} from './run-summary'

const MAX_SCRIPT_CHARS = 120_000
const MAX_LOG_LINES = 200
const MAX_LOG_CHARS = 4000

export async function getWorkflowRun(
  workspace: WorkflowWorkspace,
  runId: string,
): Promise<WorkflowRunDetail | null> {
  const raw = await readRunRecord(workspace, runId)
  const summary = raw && summarizeRun(raw)
  if (!summary) return null
  // Malformed records stay in this count, which is passed on for matching: a run with one valid
  // step among several must not pass for a run of one.
  const records = listValue(raw.agents).filter(isRecord)
  const entries = records.filter(isAgentEntry).slice(0, MAX_SHOWN_ENTRIES)
  // Read once and shared by the steps; skipped when there is no step to match.
  const sessions = entries.length > 0 ? await readStepSessions(workspace.cwds, runId) : []
  return {
    ...projectRun(workspace, summary),
    ...present({
      script: boundedString(raw.script, MAX_SCRIPT_CHARS),
      argsText: jsonText(raw.args, MAX_ENTRY_CHARS),
      resultText: jsonText(raw.result, MAX_TRANSCRIPT_CHARS),
    }),
    logs: listValue(raw.logs)
      .filter(isString)
      .slice(-MAX_LOG_LINES)
      .map((line) => cutText(line, MAX_LOG_CHARS)),
    agents: entries.map((entry) => projectAgentDetail(entry, sessions, records.length)),
  }
}

function projectAgentDetail(
  entry: AgentEntry,
  sessions: StepSession[],
  agentCount: number,
): WorkflowAgentDetail {
  const persisted = findPersistedSession(sessions, entry, agentCount)
  // A session that was found but holds no entries doesn't count, so the captured history can still
  // be shown.
  const transcriptComplete = persisted !== undefined && persisted.history.length > 0
  const transcript = transcriptComplete ? persisted : boundedTranscript(entry.history)
  const { history, earlierEntries, laterEntries } = transcript
  const fallbackSource = history.length > 0 ? 'run-history' : 'none'
  // A result of null gives way to the preview, while false or 0 is shown as it is.
  return {
    ...summarizeAgent(entry),
    ...present({
      prompt: boundedString(entry.prompt, MAX_ENTRY_CHARS),
      resultText: jsonText(entry.result ?? entry.resultPreview, MAX_ENTRY_CHARS) || undefined,
      earlierEntries,
      laterEntries,
    }),
    history,
    transcriptSource: transcriptComplete ? 'persisted-session' : fallbackSource,
    transcriptComplete,
  }
}
