import { isRecord, parseJson } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { inboxPath, leaderInboxPath } from './places'
import { readSharedList, updateSharedList } from './shared-json'

export interface TeamMessage {
  from: string
  text: string
  timestamp: string
}

export async function writeMailboxMessage(
  teamDir: string,
  namespace: string,
  recipient: string,
  { from, text, timestamp }: TeamMessage,
): Promise<void> {
  const message = { from, text, timestamp, read: false }
  await updateSharedList(inboxPath(teamDir, namespace, recipient), (messages) => [
    ...messages,
    message,
  ])
}

/** What the teammates' extension left for the leader. */
export async function readLeaderInbox(teamDir: string): Promise<TeamMessage[]> {
  const entries = await readSharedList(leaderInboxPath(teamDir))
  return entries.flatMap((entry) => {
    if (!isRecord(entry)) return []
    const { from, text, timestamp } = entry
    return isString(from) && isString(text) && isString(timestamp)
      ? [{ from, text, timestamp }]
      : []
  })
}

/** Apart from the extension's own notices, which are objects with a type. */
export function isPlainTeamReport(text: string): boolean {
  const trimmed = text.trim()
  if (!trimmed.startsWith('{')) return trimmed !== ''
  try {
    const value = parseJson(trimmed)
    return !isRecord(value) || !('type' in value)
  } catch {
    return true
  }
}
