import type { TextKey, Translate } from '../../../shared/i18n'
import { baseName } from '../../../shared/paths'
import { cutText } from '../../../shared/text/cut-text'
import { isRecord } from '../../../shared/values'

export type ToolKind = 'run' | 'search' | 'fetch' | 'edit' | 'write' | 'list' | 'read'
type TargetKind = Exclude<ToolKind, 'run'>
export type ToolCallStatus = 'running' | 'error' | 'done'

/** Tried in this order: "search_web" searches, "create_directory" writes. */
const KIND_PATTERNS: [ToolKind, RegExp][] = [
  ['run', /bash|shell|exec|terminal/],
  ['search', /search|grep|find/],
  ['fetch', /web|fetch|http|url/],
  ['edit', /edit|replace|patch/],
  ['write', /write|create/],
  ['list', /list|tree|dir|^ls/],
  ['read', /read|view|cat|file/],
]

const PATH_ARG_KEYS = ['path', 'file', 'filename', 'file_path', 'filepath']
const TOOL_ARG_KEYS: Record<TargetKind, string[]> = {
  fetch: ['url', 'uri', 'href', 'link'],
  read: PATH_ARG_KEYS,
  edit: PATH_ARG_KEYS,
  write: PATH_ARG_KEYS,
  search: ['query', 'pattern', 'text', 'search', 'q', 'regex'],
  list: ['path', 'dir', 'directory', 'location', 'folder'],
}
const COMMAND_ARG_KEYS = ['command', 'cmd', 'script']
const PATH_KINDS = new Set<ToolKind | undefined>(['read', 'edit', 'write', 'list'])

const MAX_ARG_LEN = 60
const TRUNCATION_MARK = '…'

const TOOL_CALL_STATUS_KEYS = {
  running: 'chat.toolCall.status.running',
  error: 'chat.toolCall.status.error',
  done: 'chat.toolCall.status.done',
} satisfies Record<ToolCallStatus, TextKey>

export function toolKind(toolName: string): ToolKind | undefined {
  const name = toolName.toLowerCase()
  return KIND_PATTERNS.find(([, pattern]) => pattern.test(name))?.[0]
}

export function toolLabel(toolName: string, t: Translate): string {
  const kind = toolKind(toolName)
  return kind ? t(`tools.${kind}.label`) : toolName
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export function parseArguments(argumentsText: string): Record<string, unknown> | undefined {
  const parsed = parseJson(argumentsText)
  return isRecord(parsed) ? parsed : undefined
}

/** What a call is about: the path, the query or the address. */
export function extractArg(kind: ToolKind, argumentsText: string): string | undefined {
  if (kind === 'run') return undefined
  const args = parseArguments(argumentsText)
  if (!args) return undefined
  return TOOL_ARG_KEYS[kind]
    .map((key) => args[key])
    .find((value): value is string => typeof value === 'string' && value.trim() !== '')
    ?.trim()
}

export function shorten(text: string, length: number): string {
  return text.length > length ? cutText(text, length - 1) + TRUNCATION_MARK : text
}

function shownTarget(kind: ToolKind, argumentsText: string): string | undefined {
  const target = extractArg(kind, argumentsText)
  return target && shorten(PATH_KINDS.has(kind) ? baseName(target) : target, MAX_ARG_LEN)
}

/** What a call has done. */
export function toolCallLabel(toolName: string, argumentsText: string, t: Translate): string {
  const kind = toolKind(toolName)
  if (!kind) return toolName
  const target = shownTarget(kind, argumentsText)
  if (kind === 'run' || !target) return t(`tools.${kind}.doneWithoutTarget`)
  return t(`tools.${kind}.done`, { target })
}

/** What a call is to do, for one that runs, waits for consent or has failed. */
export function toolCallAim(toolName: string, argumentsText: string, t: Translate): string {
  const kind = toolKind(toolName)
  const target = kind && shownTarget(kind, argumentsText)
  return [toolLabel(toolName, t), target].filter(Boolean).join(' · ')
}

export function toolCommand(argumentsText: string): string | undefined {
  const args = parseArguments(argumentsText)
  if (!args) return undefined
  return COMMAND_ARG_KEYS.map((key) => args[key]).find(
    (value): value is string => typeof value === 'string' && value !== '',
  )
}

/** Names a call in full, for a result that stands apart from it. */
export function toolCallSource(toolName: string, argumentsText: string, t: Translate): string {
  const command = toolKind(toolName) === 'run' ? toolCommand(argumentsText) : undefined
  return command ?? toolCallLabel(toolName, argumentsText, t)
}

export function toolCallFile(toolName: string, argumentsText: string): string | undefined {
  const kind = toolKind(toolName)
  return kind && PATH_KINDS.has(kind) ? extractArg(kind, argumentsText) : undefined
}

/** Edits and writes show their result with the call; others in a row of their own. */
export function resultFoldsIntoBadge(toolName: string): boolean {
  const kind = toolKind(toolName)
  return kind === 'edit' || kind === 'write'
}

export function toolCallStatusLabel(status: ToolCallStatus | undefined, t: Translate): string {
  return status ? t(TOOL_CALL_STATUS_KEYS[status]) : ''
}

/** The same for two calls that are about the same thing. */
export function toolTarget(toolName: string, argumentsText: string): string | undefined {
  const kind = toolKind(toolName)
  const target = kind && extractArg(kind, argumentsText)
  if (!target || !PATH_KINDS.has(kind)) return target
  return target
    .replace(/[\\/]+/g, '/')
    .replace(/\/$/, '')
    .toLowerCase()
}
