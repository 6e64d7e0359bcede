import type {
  InspectTranscriptLine,
  SubagentStatus,
  TranscriptErrorCode,
  TranscriptFetchResult,
  TranscriptRef,
} from '../../../shared/types/workflows'
import { isSameData } from '../../../shared/values'
import { parseAgentMessage } from '../messages/agent-message'
import type { ChatMessage } from '../messages/types'

const MAX_TRANSCRIPT_MESSAGES = 500
const QOR_TRANSCRIPT_POLL_MS = 1_000
const VELL_INSPECT_POLL_MS = 2_000
const MAX_FETCHES_AFTER_END = 3

export type TranscriptView =
  | { kind: 'loading' }
  | { kind: 'unavailable' }
  | { kind: 'progress' }
  | { kind: 'messages'; messages: ChatMessage[]; refreshFailed: boolean }
  | { kind: 'lines'; lines: InspectTranscriptLine[]; finalOutput?: string; refreshFailed: boolean }

export interface TranscriptPanelState {
  view: TranscriptView
  /** Where the agent is to go on reading. */
  cursor: number
  /** Asking again would not help. */
  settled: boolean
}

const UNAVAILABLE: TranscriptView = { kind: 'unavailable' }

/** Only one that begins as "loading" has anything to fetch. */
export function initialTranscriptState(ref: TranscriptRef, running: boolean): TranscriptPanelState {
  const hasNoFile = ref.kind === 'vell-foreground' && !ref.sessionFile
  const view: TranscriptView =
    hasNoFile && running
      ? { kind: 'progress' }
      : hasNoFile || ref.kind === 'none'
        ? UNAVAILABLE
        : { kind: 'loading' }
  return { view, cursor: 0, settled: false }
}

/** The view stays the very same object when the result brings nothing new. */
export function reduceTranscript(
  state: TranscriptPanelState,
  result: TranscriptFetchResult,
  running: boolean,
): TranscriptPanelState {
  const next = { ...state }
  if (result.kind === 'error') {
    next.view = withError(state.view, result.code, running)
    next.settled ||= result.code === 'unavailable'
  } else if (result.kind === 'lines') {
    const { lines, finalOutput } = result
    const view: TranscriptView = { kind: 'lines', lines, finalOutput, refreshFailed: false }
    if (!isSameData(view, state.view)) next.view = view
  } else {
    const added = result.messages.map(parseAgentMessage).filter((message) => message !== null)
    next.view = withMessages(state.view, added, result.reset)
    next.cursor = result.nextCursor
  }
  const isSame =
    next.view === state.view && next.cursor === state.cursor && next.settled === state.settled
  return isSame ? state : next
}

function withMessages(view: TranscriptView, added: ChatMessage[], reset: boolean): TranscriptView {
  const isShown = view.kind === 'messages'
  if (isShown && !view.refreshFailed && !reset && added.length === 0) return view
  const kept = isShown && !reset ? view.messages : []
  const messages = [...kept, ...added].slice(-MAX_TRANSCRIPT_MESSAGES)
  return { kind: 'messages', messages, refreshFailed: false }
}

function withError(
  view: TranscriptView,
  code: TranscriptErrorCode,
  running: boolean,
): TranscriptView {
  if (view.kind === 'messages' || view.kind === 'lines') {
    return view.refreshFailed ? view : { ...view, refreshFailed: true }
  }
  return code === 'unavailable' || code === 'not-found' || !running ? UNAVAILABLE : view
}

/** How long to rest before the next fetch; null when there is none. */
export function transcriptPollMs(
  { kind }: TranscriptRef,
  running: boolean,
  { view, settled }: TranscriptPanelState,
  fetchesAfterEnd: number,
): number | null {
  if (settled) return null
  if (kind === 'qor') return running ? QOR_TRANSCRIPT_POLL_MS : null
  // The extension writes a run's final output a moment after it has told of its end.
  const awaitsOutput =
    view.kind === 'lines' && !view.finalOutput && fetchesAfterEnd < MAX_FETCHES_AFTER_END
  return kind === 'vell-async' && (running || awaitsOutput) ? VELL_INSPECT_POLL_MS : null
}

/** The status in an answer is that of the whole run, also when one of its steps was asked for. */
export function transcriptStatusUpdate(
  ref: TranscriptRef,
  result: TranscriptFetchResult,
): SubagentStatus | null {
  const isWholeRun = ref.kind === 'vell-async' && ref.childId === undefined
  return isWholeRun && result.kind === 'lines' ? (result.status ?? null) : null
}
