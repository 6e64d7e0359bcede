import type { WorkflowHistoryEntry, WorkflowTranscript } from '../../../shared/types/workflows'
import { isRecord, present } from '../../../shared/values'
import { boundedString, type Fields, flagValue, listValue, nameValue, stringValue } from '../fields'

export const MAX_ENTRY_CHARS = 20_000
export const MAX_TRANSCRIPT_CHARS = 160_000
const MAX_HISTORY_ENTRIES = 150

function normalizeHistoryEntry(entry: Fields): WorkflowHistoryEntry {
  const normalized = {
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
  }
  const [text = '', diff = ''] = [entry.text, entry.diff].map(stringValue)
  const moreChars = entryLength({ ...normalized, text, diff }) - entryLength(normalized)
  return moreChars > 0 ? { ...normalized, moreChars } : normalized
}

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

/** The history with the number of entries that it lacks at either end. */
export function boundedTranscript(value: unknown): WorkflowTranscript {
  const all = listValue(value).filter(isRecord)
  const last = all.slice(-MAX_HISTORY_ENTRIES)
  const history = normalizeHistory(last)
  return {
    history,
    ...present({
      earlierEntries: all.length - last.length || undefined,
      laterEntries: last.length - history.length || undefined,
    }),
  }
}
