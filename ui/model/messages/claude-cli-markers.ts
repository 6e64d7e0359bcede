import type { ChatToolCall } from './types'

/** This provider writes the tool calls of its own agent into the answer's text. */
export const CLAUDE_CLI_PROVIDER_ID = 'vell-claude-cli'
const MARKER_PREFIX = '[Claude Code · '

interface Marker {
  name: string
  id?: string
  payload?: Record<string, unknown>
  end: number
}

export interface SplitText {
  content: string
  toolCalls: ChatToolCall[]
}

export function splitClaudeCliMarkers(
  text: string,
  provider: string | undefined,
  streaming = false,
): SplitText {
  if (provider !== CLAUDE_CLI_PROVIDER_ID) return { content: text, toolCalls: [] }
  const source = streaming ? withoutPartialPrefix(text) : text

  const toolCalls: ChatToolCall[] = []
  const callsById = new Map<string, ChatToolCall>()
  let content = ''
  let copied = 0
  let from = 0
  while (true) {
    const start = source.indexOf(MARKER_PREFIX, from)
    if (start < 0) return { content: content + source.slice(copied), toolCalls }
    const marker = scanMarker(source, start)
    if (marker === 'incomplete') {
      return { content: content + source.slice(copied, start), toolCalls }
    }
    if (marker === null) {
      from = start + MARKER_PREFIX.length
      continue
    }
    content += source.slice(copied, start)
    copied = from = marker.end
    if (marker.name === 'result') {
      const call = marker.id === undefined ? undefined : callsById.get(marker.id)
      if (!call) continue
      call.result = resultText(marker.payload)
      call.isError = marker.payload?.status === 'error'
    } else {
      const call: ChatToolCall = {
        id: marker.id ?? `claude-cli-${toolCalls.length}`,
        name: marker.name,
        arguments: JSON.stringify(marker.payload ?? {}),
      }
      toolCalls.push(call)
      if (marker.id !== undefined) callsById.set(marker.id, call)
    }
  }
}

function withoutPartialPrefix(text: string): string {
  for (let length = Math.min(text.length, MARKER_PREFIX.length - 1); length > 0; length--) {
    if (text.endsWith(MARKER_PREFIX.slice(0, length))) return text.slice(0, -length)
  }
  return text
}

/** Reads the marker that starts at `start`; null when it only looks like one. */
function scanMarker(text: string, start: number): Marker | 'incomplete' | null {
  let at = start + MARKER_PREFIX.length
  const name = wordAt(text, at)
  if (!name) return at === text.length ? 'incomplete' : null
  at += name.length

  if (text.startsWith(' #', at)) {
    if (at + 2 === text.length) return 'incomplete'
    const id = wordAt(text, at + 2)
    if (id) return scanPayload(text, at + 2 + id.length, { name, id })
  }
  return scanPayload(text, at, { name })
}

function scanPayload(text: string, at: number, head: { name: string; id?: string }) {
  let end = at
  let payload: Record<string, unknown> | undefined
  if (text[at] === ' ') {
    if (at + 1 === text.length) return 'incomplete'
    if (text[at + 1] === '{') {
      end = jsonObjectEnd(text, at + 1)
      if (end < 0) return 'incomplete'
      try {
        payload = JSON.parse(text.slice(at + 1, end))
      } catch {
        return null
      }
    }
  }
  if (end === text.length) return 'incomplete'
  return text[end] === ']' ? { ...head, payload, end: end + 1 } : null
}

function wordAt(text: string, at: number): string {
  const word = /[^\s\]]*/y
  word.lastIndex = at
  return word.exec(text)?.[0] ?? ''
}

/** The index just past the "}" that closes the "{" at `start`, or -1. */
function jsonObjectEnd(text: string, start: number): number {
  let depth = 0
  let inString = false
  for (let at = start; at < text.length; at++) {
    const char = text[at]
    if (inString) {
      if (char === '\\') at++
      else if (char === '"') inString = false
    } else if (char === '"') inString = true
    else if (char === '{') depth++
    else if (char === '}' && --depth === 0) return at + 1
  }
  return -1
}

function resultText(payload: Record<string, unknown> | undefined): string | undefined {
  if (!payload) return undefined
  const { summary } = payload
  return typeof summary === 'string' && summary !== '' ? summary : JSON.stringify(payload)
}
