import { t } from '../../shared/i18n'
import { cutText } from '../../shared/text/cut-text'
import type { AgentMessage, AgentSessionState } from '../../shared/types/agent'
import type { DialogResult } from '../../shared/types/system'
import { isRecord } from '../../shared/values'
import { chooseExportPath, writeExport } from '../base/file-dialogs'
import { sessionHistoryToMarkdown } from './history-markdown'
import { readSessionEntries, readSessionEntriesTail } from './session-file'
import { sessionIdOf } from './session-folders'
import type { SessionRecord } from './session-records'

const MAX_HISTORY_SESSION_BYTES = 128 * 1024 * 1024
const MAX_NAME_CHARS = 80

const messagesOf = (entries: SessionRecord[] | null): AgentMessage[] | null =>
  entries?.flatMap(({ type, message }) =>
    type === 'message' && isRecord(message) ? [message as AgentMessage] : [],
  ) ?? null

/** Every message of a session in the order of its file; null when that can't be read. */
export const readHistoryMessages = async (sessionPath: string) =>
  messagesOf(await readSessionEntries(sessionPath, MAX_HISTORY_SESSION_BYTES))

/** The same, but of a file that is too large for it the end. */
export const readLatestMessages = async (sessionPath: string) =>
  messagesOf(await readSessionEntriesTail(sessionPath, MAX_HISTORY_SESSION_BYTES))

const withoutReserved = (name: string) => name.replace(/[\\/:*?"<>|]+/g, '-')

export function suggestExportName(title: string, sessionId: string): string {
  const name = cutText(withoutReserved(title).replace(/\s+/g, ' ').trim(), MAX_NAME_CHARS)
  return `${name || `session-${withoutReserved(sessionId)}`}.md`
}

const textOr = (value: unknown, fallback: string) =>
  typeof value === 'string' && value.trim() ? value : fallback

export async function exportHistory(
  sessionPath: string,
  state: AgentSessionState | undefined,
  projectPath: string | null,
): Promise<DialogResult<{ path: string }>> {
  const messages = await readHistoryMessages(sessionPath)
  if (!messages) return { ok: false, error: t('chat.history.exportUnavailable') }
  const title = textOr(state?.sessionName, 'Session history')
  const sessionId = state?.sessionId || sessionIdOf(sessionPath)
  const markdown = sessionHistoryToMarkdown(messages, { title, sessionId, projectPath })
  try {
    const kind = {
      title: t('chat.history.exportDialogTitle'),
      name: t('chat.history.exportFileFilter'),
      extension: 'md',
    }
    const path = await chooseExportPath(kind, suggestExportName(title, sessionId))
    if (!path) return { ok: false, canceled: true }
    await writeExport(path, markdown, 'session history')
    return { ok: true, path }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}
