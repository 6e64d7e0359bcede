import type { RequestedTask } from '../../../shared/teams/plan-chain'
import { cutText } from '../../../shared/text/cut-text'
import { isRecord } from '../../../shared/values'
import type { CreatedChain } from '../folder/team-tasks'
import { trimmed } from '../line-up/normalize'

const TEAM_CHAIN_REQUEST_VERSION = 1
const MAX_TASKS = 32
const MAX_ID_LENGTH = 100
const MAX_SESSION_ID_LENGTH = 200
const MAX_LENGTHS = { subject: 200, description: 8000, assignee: 100 }

/** What the leader's agent asks of its team. */
export interface TeamChainRequest {
  version: 1
  id: string
  sessionId: string
  teamId: string
  tasks: RequestedTask[]
  onlyAssignee?: string
}

export type TeamChainResponse = { version: 1; id: string } & (
  | { ok: false; error: string }
  | ({ ok: true } & Pick<CreatedChain, 'chainId' | 'tasks'>)
)

function normalizeTeamChainTasks(raw: unknown): RequestedTask[] | null {
  if (!Array.isArray(raw) || raw.length === 0 || raw.length > MAX_TASKS) return null
  const tasks = raw.map((entry) => {
    const task = isRecord(entry) ? entry : {}
    const text = (field: keyof RequestedTask) => cutText(trimmed(task[field]), MAX_LENGTHS[field])
    return {
      subject: text('subject'),
      description: text('description'),
      assignee: text('assignee'),
    }
  })
  return tasks.every((task) => Object.values(task).every(Boolean)) ? tasks : null
}

/** Null for what breaks any rule. The id names a file, so it must be a plain name. */
export function normalizeTeamChainRequest(raw: unknown): TeamChainRequest | null {
  if (!isRecord(raw) || raw.version !== TEAM_CHAIN_REQUEST_VERSION) return null
  const id = trimmed(raw.id).slice(0, MAX_ID_LENGTH)
  const sessionId = trimmed(raw.sessionId).slice(0, MAX_SESSION_ID_LENGTH)
  const teamId = trimmed(raw.teamId).slice(0, MAX_SESSION_ID_LENGTH)
  const tasks = normalizeTeamChainTasks(raw.tasks)
  if (!id || /[\\/\0]|^\.\.?$/.test(id) || !sessionId || !teamId || !tasks) return null
  const onlyAssignee = trimmed(raw.onlyAssignee).slice(0, MAX_LENGTHS.assignee)
  return { version: 1, id, sessionId, teamId, tasks, ...(onlyAssignee && { onlyAssignee }) }
}
