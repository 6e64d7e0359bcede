import type { Writable } from 'node:stream'
import { CodedError } from '../../../shared/bridge/coded-error'
import { t } from '../../../shared/i18n'
import type {
  AgentEvent,
  AgentRpcResponse,
  StreamingTextSnapshot,
} from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'
import { awakeTimeout } from '../../base/awake-timeout'
import { parseShallow } from '../../base/parse-shallow'
import { isRpcChunkFrame, RpcFrameDecoder } from './frame-decoder'
import { LastAnswer } from './last-answer'
import { OwedAnswers } from './owed-answers'
import { PromptResults } from './prompt-results'
import { StreamingTextTracker } from './streaming-text'

const JSONL_NEWLINE = '\n'
const MAX_PENDING_RESPONSES = 64
const RESPONSE_TIMEOUT_MS = 30_000
export const STARTUP_PROBE_COMMAND = 'get_state'
export const STARTUP_PROBE_ID = '__startup_probe__'
const PROTOCOL_VERSION = 2

export interface AgentRpcCommand {
  type: string
  [field: string]: unknown
}

export class RpcTimeoutError extends Error {
  override readonly name = 'RpcTimeoutError'

  constructor(
    readonly commandType: string,
    timeoutMs: number,
  ) {
    super(t('errors.vell.commandTimedOut', { commandType, timeoutMs }))
  }
}

interface WaitingCommand {
  resolve(response: AgentRpcResponse): void
  reject(error: Error): void
  stopWaiting(): void
}

interface RpcHost {
  /** The agent's input, or null while no command may be sent. */
  input(): Writable | null
  onReady(): void
  onEvent(event: AgentEvent): void
  onParseError(line: string): void
  /** Called when the agent starts or finishes work that has no turn events. */
  onOwingChange(): void
}

export const encodeFrame = (frame: object) => `${JSON.stringify(frame)}${JSONL_NEWLINE}`

/** The agent's line protocol: commands and their replies, events, frames sent in pieces. */
export class RpcProtocol {
  private readonly pendingResponses = new Map<string, WaitingCommand>()
  private readonly streamingText = new StreamingTextTracker()
  private readonly promptResults = new PromptResults()
  private readonly lastAnswer = new LastAnswer()
  private readonly owedAnswers: OwedAnswers
  private rpcFrameDecoder = new RpcFrameDecoder()
  private nextRequestId = 1

  constructor(private readonly host: RpcHost) {
    this.owedAnswers = new OwedAnswers({
      onChange: () => host.onOwingChange(),
      hasRunFailed: () => this.hasFailedAnswer,
      onRetryStopped: () => this.pass({ type: 'auto_retry_end', success: false }),
    })
  }

  get owesAnswer(): boolean {
    return this.owedAnswers.isOwing
  }

  get hasFailedAnswer(): boolean {
    return this.lastAnswer.hasFailed
  }

  sendCommand<Data = Record<string, unknown>>(
    command: AgentRpcCommand,
    { isControl = false } = {},
  ): Promise<AgentRpcResponse<Data>> {
    return new Promise((resolve, reject) => {
      const input = this.host.input()
      if (!input) throw new CodedError('AGENT_NOT_RUNNING', t('errors.vell.processNotRunning'))
      const id = `req-${this.nextRequestId++}`
      const line = encodeFrame({ ...command, id })
      if (this.pendingResponses.size >= MAX_PENDING_RESPONSES) {
        throw new Error('Too many pending responses')
      }
      const stopWaiting = awakeTimeout(() => {
        this.take(id)?.reject(new RpcTimeoutError(command.type, RESPONSE_TIMEOUT_MS))
      }, RESPONSE_TIMEOUT_MS)
      const noteReply =
        command.type === 'prompt' ? this.promptResults.noteSent(isControl) : undefined
      this.pendingResponses.set(id, {
        resolve: (response) => {
          noteReply?.(response)
          resolve(response as AgentRpcResponse<Data>)
        },
        reject: (error) => {
          noteReply?.()
          reject(error)
        },
        stopWaiting,
      })
      if (!isControl) this.owedAnswers.noteCommand(id, command.type)
      input.write(line, (error) => {
        if (error) this.take(id)?.reject(error)
      })
    })
  }

  handleLine(line: string): void {
    let frame: AgentEvent | undefined
    try {
      frame = this.decode(line)
    } catch {
      this.rpcFrameDecoder.reset()
      this.host.onParseError(line)
      return
    }
    const heard = frame && this.promptResults.observe(frame)
    if (heard) this.pass(heard)
  }

  private pass(frame: AgentEvent): void {
    this.lastAnswer.observe(frame)
    this.handleFrame(frame)
    this.owedAnswers.observe(frame)
  }

  getStreamingText(): StreamingTextSnapshot {
    return this.streamingText.snapshot()
  }

  resetStreamingText(): void {
    this.streamingText.reset()
  }

  /** The next child starts with an empty decoder and the default limits. */
  resetDecoder(): void {
    this.rpcFrameDecoder = new RpcFrameDecoder()
  }

  rejectAllPending(reason: string): void {
    this.promptResults.reset()
    this.owedAnswers.forget()
    for (const id of [...this.pendingResponses.keys()]) this.take(id)?.reject(new Error(reason))
  }

  private take(id: string): WaitingCommand | undefined {
    const waiting = this.pendingResponses.get(id)
    if (!waiting) return undefined
    waiting.stopWaiting()
    this.pendingResponses.delete(id)
    return waiting
  }

  private decode(line: string): AgentEvent | undefined {
    const value: unknown = parseShallow(line)
    if (isRpcChunkFrame(value)) return this.rpcFrameDecoder.push(value) as AgentEvent | undefined
    if (this.rpcFrameDecoder.hasPending()) throw new Error('chunk sequence interrupted')
    if (!isRecord(value)) throw new Error('frame is not an object')
    return value as AgentEvent
  }

  private handleFrame(frame: AgentEvent): void {
    if (frame.type === 'ready') {
      this.handleReady(frame)
      return
    }
    if (frame.type === 'response') {
      if (frame.id === STARTUP_PROBE_ID) {
        this.host.onReady()
        return
      }
      const waiting = this.take(frame.id as string)
      if (waiting) {
        waiting.resolve(frame as unknown as AgentRpcResponse)
        return
      }
    }
    this.streamingText.observe(frame)
    this.host.onEvent(frame)
  }

  private handleReady(frame: AgentEvent): void {
    this.host.onReady()
    this.rpcFrameDecoder.configureLimits(frame)
    const versions = frame.supportedProtocolVersions
    if (Array.isArray(versions) && versions.includes(PROTOCOL_VERSION)) {
      this.sendCommand({ type: 'negotiate_protocol', protocolVersion: PROTOCOL_VERSION }).catch(
        () => {},
      )
    }
  }
}
