// The lines of a session file. The agents write them; we only read, and cheap
// substring tests go before every parse, since files run to many megabytes.

import { isRecord } from '../../shared/values'
import { parseShallow } from '../base/parse-shallow'

export type SessionRecord = Record<string, unknown>

export interface SessionHeader {
  id: string
  parentSession: string | null
  cwd: string | null
}

/** Begins the name of a workflow step's session; the run's id and the step's label follow. */
export const WORKFLOW_SESSION_PREFIX = 'workflow:'

const METADATA_ENTRY_TYPES: ReadonlySet<string> = new Set([
  'session',
  'model_change',
  'thinking_level_change',
  'session_info',
  'title',
  'label',
])
const CUSTOM_ENTRY_TYPE = 'custom'
const QOR_SESSION_EXIT_CUSTOM_TYPE = 'session_exit'
export const SESSION_EXIT_MARKER = `"${QOR_SESSION_EXIT_CUSTOM_TYPE}"`
export const SESSION_INFO_MARKER = '"session_info"'

/** Undefined for a line that is not JSON. */
export function parseLine(line: string): unknown {
  try {
    return parseShallow(line.trim())
  } catch {
    return undefined
  }
}

function recordOfType(line: string, type: string): SessionRecord | undefined {
  if (!line.includes(`"${type}"`)) return undefined
  const value = parseLine(line)
  return isRecord(value) && value.type === type ? value : undefined
}

const nonBlank = (value: unknown): string | null =>
  typeof value === 'string' ? value.trim() || null : null

export function sessionHeaderFromLine(line: string): SessionHeader | undefined {
  const record = recordOfType(line, 'session')
  if (typeof record?.id !== 'string') return undefined
  return {
    id: record.id,
    parentSession: typeof record.parentSession === 'string' ? record.parentSession : null,
    cwd: typeof record.cwd === 'string' && record.cwd ? record.cwd : null,
  }
}

/** Undefined when the line is no name record, null when it clears the name. */
export function sessionInfoNameFromLine(line: string): string | null | undefined {
  const record = recordOfType(line, 'session_info')
  return record && nonBlank(record.name)
}

export function titleNameFromLine(line: string): string | null | undefined {
  const record = recordOfType(line, 'title')
  return record && nonBlank(record.title)
}

export function isUserMessageRecord(value: unknown): boolean {
  return (
    isRecord(value) &&
    value.type === 'message' &&
    isRecord(value.message) &&
    value.message.role === 'user'
  )
}

export function userMessageText(value: unknown): string | null {
  if (!isUserMessageRecord(value)) return null
  const { content } = (value as { message: SessionRecord }).message
  if (typeof content === 'string') return nonBlank(content)
  if (!Array.isArray(content)) return null
  const texts = content.flatMap((block) =>
    isRecord(block) && block.type === 'text' && typeof block.text === 'string' ? [block.text] : [],
  )
  return nonBlank(texts.join(' '))
}

/** What Qorvell appends to its session whenever it ends. */
export const isExitRecord = (value: unknown): boolean =>
  isRecord(value) &&
  value.type === CUSTOM_ENTRY_TYPE &&
  value.customType === QOR_SESSION_EXIT_CUSTOM_TYPE

/** Whether a parsed line is part of a conversation, and not mere bookkeeping. */
export function isContentRecord(value: unknown): boolean {
  if (!isRecord(value) || typeof value.type !== 'string') return true
  return !isExitRecord(value) && !METADATA_ENTRY_TYPES.has(value.type)
}
