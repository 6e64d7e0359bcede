import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { TEAM_SQUAD_LEAD_NAME } from '../../../shared/teams/spawn-plan'
import { isRecord, parseJson } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { setAsideSync, writeStoreFile } from '../../base/store-file'
import { withFileLock } from './file-lock'
import { readSharedJson, sanitizeName } from './shared-json'

export interface TeamMessage {
  from: string
  text: string
  timestamp: string
}

const inboxPath = (teamDir: string, namespace: string, recipient: string) =>
  join(
    ...[teamDir, 'mailboxes', sanitizeName(namespace), 'inboxes'],
    `${sanitizeName(recipient)}.json`,
  )

export async function writeMailboxMessage(
  teamDir: string,
  namespace: string,
  recipient: string,
  { from, text, timestamp }: TeamMessage,
): Promise<void> {
  const path = inboxPath(teamDir, namespace, recipient)
  await mkdir(dirname(path), { recursive: true })
  await withFileLock(`${path}.lock`, async () => {
    const read = await readSharedJson(path)
    if (!Array.isArray(read)) setAsideSync(path)
    const messages: unknown[] = Array.isArray(read) ? read : []
    const next = [...messages, { from, text, timestamp, read: false }]
    await writeStoreFile(path, `${JSON.stringify(next, null, 2)}\n`)
  })
}

/** What the teammates' extension left for the leader. */
export async function readLeaderInbox(teamDir: string): Promise<TeamMessage[]> {
  const read = await readSharedJson(inboxPath(teamDir, 'team', TEAM_SQUAD_LEAD_NAME))
  const entries: unknown[] = Array.isArray(read) ? read : []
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
