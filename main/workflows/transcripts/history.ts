import type { WorkflowHistoryEntry } from '../../../shared/types/workflows'
import { isRecord, present } from '../../../shared/values'
import { boundedString, type Fields, flagValue, listValue, nameValue } from '../fields'

export const MAX_ENTRY_CHARS = 20_000
export const MAX_TRANSCRIPT_CHARS = 160_000
const MAX_HISTORY_ENTRIES = 150

const normalizeHistoryEntry = (entry: Fields): WorkflowHistoryEntry => ({
  role: nameValue(entry.role) ?? 'system',
  kind: nameValue(entry.kind) ?? 'text',
  text: boundedString(entry.text, MAX_ENTRY_CHARS) ?? '',
  ...present({
    id: nameValue(entry.id),
    timestamp: nameValue(entry.timestamp),
    toolName: nameValue(entry.toolName),
    path: nameValue(entry.path),
    diff: boundedString(entry.diff, MAX_ENTRY_CHARS),
    isError: flagValue(entry.isError),
  }),
})

export const entryLength = ({ text, diff = '' }: WorkflowHistoryEntry): number =>
  text.length + diff.length

/** The last entries, as far as they fit into a transcript. */
export function normalizeHistory(value: unknown): WorkflowHistoryEntry[] {
  const history: WorkflowHistoryEntry[] = []
  let length = 0
  for (const item of listValue(value).slice(-MAX_HISTORY_ENTRIES).filter(isRecord)) {
    const entry = normalizeHistoryEntry(item)
    length += entryLength(entry)
    if (length > MAX_TRANSCRIPT_CHARS) break
    history.push(entry)
  }
  return history
}
