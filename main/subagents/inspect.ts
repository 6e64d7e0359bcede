/*
 * Asks an extension for the transcript of a background run and turns the answer into lines or an
 * error code. The request goes out as a slash command with a fresh random id, and the answer
 * arrives as a widget event that is matched by that id. Whichever comes first, the reply, a failed
 * prompt or the timeout, settles the result. Parsing drops malformed messages and shortens long
 * texts.
 */
import { randomUUID } from 'node:crypto'
import { asRecord, asText, normalizeSubagentStatus } from '../../shared/agent/subagent-tasks'
import {
  prefixedJson,
  setsWidget,
  VELL_INSPECT_WIDGET_KEY,
} from '../../shared/agent/subagent-widgets'
import { shortenText } from '../../shared/text/shortened-text'
import type { AgentEvent } from '../../shared/types/agent'
import type {
  InspectTranscriptLine,
  TranscriptErrorCode,
  TranscriptFetchResult,
} from '../../shared/types/workflows'
import { present } from '../../shared/values'
import type { VellRpcManager } from '../agent/run/process-manager'
import { awakeTimeout } from '../base/awake-timeout'
import { hasExtensionCommand } from '../extensions/skills/agent-commands'
import { MAX_CONTENT_CHARS } from '../sessions/message-limits'

const VELL_INSPECT_COMMAND_NAME = 'subagents-inspect-rpc'
const VELL_INSPECT_LINES = 200
const VELL_INSPECT_TIMEOUT_MS = 5_000
const VELL_INSPECT_WIDGET_PREFIX = 'VELL_SUBAGENT_INSPECT_JSON:'
const VELL_INSPECT_REPLY_KIND = 'vell-subagents.inspect-reply'

/**
 * A code that isn't listed here becomes 'failed' in parseInspectReply.
 */
const ERROR_BY_CODE = new Map<string, TranscriptErrorCode>([
  ['invalid_request', 'unavailable'],
  ['foreign_session', 'unavailable'],
  ['no_active_session', 'unavailable'],
  ['not_found', 'not-found'],
  ['stale', 'not-found'],
])

const failure = (code: TranscriptErrorCode): TranscriptFetchResult => ({ kind: 'error', code })

/**
 * The latest lines of a background run. The subagents extension is asked by a slash command, and
 * answers by setting a widget.
 */
export async function fetchInspectTranscript(
  manager: VellRpcManager,
  { asyncId, childId }: { asyncId: string; childId?: string },
  timeoutMs = VELL_INSPECT_TIMEOUT_MS,
): Promise<TranscriptFetchResult> {
  const requestId = randomUUID()
  const command = buildInspectCommand([requestId, asyncId, ...(childId ? [childId] : [])])
  // Without the command nobody would answer, so no prompt is sent and the caller needn't sit out
  // the timeout.
  if (!command || !(await hasExtensionCommand(manager, VELL_INSPECT_COMMAND_NAME))) {
    return failure('unavailable')
  }

  return new Promise((resolve) => {
    const answer = (result: TranscriptFetchResult) => {
      // The first outcome removes both the timer and the listener; a later one finds the promise
      // settled and changes nothing.
      cancelTimeout()
      manager.off('event', onEvent)
      resolve(result)
    }
    const onEvent = (event: AgentEvent) => {
      const reply = setsWidget(event, VELL_INSPECT_WIDGET_KEY)
        ? parseInspectReply(event.widgetLines)
        : null
      // A reply to another request is passed over and the wait goes on.
      if (reply?.requestId === requestId) answer(reply.result)
    }
    const cancelTimeout = awakeTimeout(() => answer(failure('timeout')), timeoutMs)
    // Listening begins before the command goes out, so a reply that arrives ahead of the prompt's
    // confirmation isn't missed.
    manager.on('event', onEvent)
    // Success only means that the prompt was taken, as the transcript comes by event. So only a
    // refusal or a rejection ends the wait here.
    manager.sendControlPrompt(command).then(
      ({ success }) => success === false && answer(failure('failed')),
      () => answer(failure('failed')),
    )
  })
}

/** Null where an id would not be read as one word. */
function buildInspectCommand(ids: string[]): string | null {
  // An id such as 'r --all' would slip a further option into the command, and an empty one would
  // shift the words after it.
  if (!ids.every((id) => /^\S+$/.test(id))) return null
  return [`/${VELL_INSPECT_COMMAND_NAME}`, ...ids, '--lines', VELL_INSPECT_LINES].join(' ')
}

/**
 * Null for a widget that isn't a reply of this kind or names no request. An error code wins over
 * messages in the same reply.
 */
export function parseInspectReply(
  widgetLines: unknown,
): { requestId: string; result: TranscriptFetchResult } | null {
  const reply = asRecord(prefixedJson(widgetLines, VELL_INSPECT_WIDGET_PREFIX))
  const requestId = asText(reply?.requestId)
  if (reply?.kind !== VELL_INSPECT_REPLY_KIND || !requestId) return null
  const code = asText(asRecord(reply.error)?.code)
  if (code) return { requestId, result: failure(ERROR_BY_CODE.get(code) ?? 'failed') }
  const messages = Array.isArray(reply.messages) ? reply.messages : []
  const finalOutput = asText(reply.finalOutput)
  // Malformed messages go before the cut to the last 200, so they take no places: of 250 with 30
  // malformed, the last 200 of the remaining 220 are kept.
  const result = present<TranscriptFetchResult>({
    kind: 'lines',
    lines: messages.flatMap(inspectLine).slice(-VELL_INSPECT_LINES),
    finalOutput: finalOutput && shortenText(finalOutput, MAX_CONTENT_CHARS),
    status: normalizeSubagentStatus(reply.status) ?? undefined,
  })
  return { requestId, result }
}

function inspectLine(message: unknown): InspectTranscriptLine[] {
  const { role, kind, text, name, isError } = asRecord(message) ?? {}
  // An empty text passes; only a missing or non-string one drops the message, by way of the empty
  // array that flatMap swallows.
  if (typeof text !== 'string') return []
  if (kind !== 'text' && kind !== 'toolCall' && kind !== 'toolResult') return []
  return [
    present<InspectTranscriptLine>({
      role: asText(role) ?? 'assistant',
      kind,
      text: shortenText(text, MAX_CONTENT_CHARS),
      name: asText(name),
      isError: isError === true || undefined,
    }),
  ]
}
