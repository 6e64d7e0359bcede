import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Writable } from 'node:stream'
import { t, tEnglish } from '../../../shared/i18n'
import type {
  AgentEngineKind,
  AgentEvent,
  AgentModelRef,
  AgentRpcResponse,
  ExtensionUiResponse,
  StreamingTextSnapshot,
  VellStartOptions,
  VellStartupPhase,
  VellStatus,
} from '../../../shared/types/agent'
import { isRecord, messageOf } from '../../../shared/values'
import { appLog } from '../../base/app-log'
import { awakeTimeout } from '../../base/awake-timeout'
import { expectAnswer } from '../../base/silent-drive'
import { getConfiguredEngineKind, resolveStartCli } from '../find/cli'
import { expectChildren } from '../process/process-groups'
import { FORCE_KILL_TIMEOUT_MS, terminateTree } from '../process/process-tree'
import { EventJoiner } from '../rpc/event-joiner'
import { LineReader } from '../rpc/line-reader'
import {
  type AgentRpcCommand,
  encodeFrame,
  RpcProtocol,
  STARTUP_PROBE_COMMAND,
  STARTUP_PROBE_ID,
} from '../rpc/rpc-protocol'
import { followChild, spawnAgent, waitForExit } from './agent-child'
import { paceOutput } from './output-pace'
import { findStartObstacle } from './preflight'

const STARTUP_WAITING_NOTICE_MS = 20_000
const STARTUP_READY_TIMEOUT_MS = 120_000
const STARTUP_MAX_ATTEMPTS = 2
const STARTUP_PROBE_INTERVAL_MS = 750
const MS_PER_SECOND = 1_000
const STDERR_LIMIT = 64 * 1024

export interface VellStartupTimeouts {
  waitingNoticeMs?: number
  readyMs?: number
}

export interface VellExit {
  code: number | null
  signal: NodeJS.Signals | null
}

interface VellRpcEvents {
  'dialog-answered': [id: string]
  'owing-change': []
  'prompt-sent': [message: string, reply: Promise<AgentRpcResponse>]
  /** A question from the ask-user extension, which arrives by file and is treated like a dialog. */
  'asks-user': [id: string]
  /** It crashed before it was ready, and is started anew. */
  'tries-again': []
  'status-change': [status: VellStatus['status']]
  'startup-phase': [phase: VellStartupPhase]
  event: [event: AgentEvent]
  stderr: [text: string]
  'parse-error': [line: string]
  exit: [exit: VellExit]
  /** Every frame comes under its own `type` too, right after "event". */
  // biome-ignore lint/suspicious/noExplicitAny: listeners name the frame they expect
  [frameType: string]: any[]
}

/**
 * Event names that an agent's frame may not use: ours, and "error", which throws without a
 * listener.
 */
const OWN_EVENTS = new Set<unknown>([
  'dialog-answered',
  'owing-change',
  'prompt-sent',
  'asks-user',
  'tries-again',
  'status-change',
  'startup-phase',
  'event',
  'stderr',
  'parse-error',
  'exit',
  'error',
])

type AttemptOutcome = 'ready' | 'crashed' | 'timeout' | 'aborted'

/** One agent process: started, spoken to, watched and stopped, any number of times. */
export class VellRpcManager extends EventEmitter<VellRpcEvents> {
  private readonly startupTimeouts: Required<VellStartupTimeouts>
  private readonly protocol: RpcProtocol
  private readonly joiner = new EventJoiner((event) => this.report(event))
  /** The number of events emitted so far. */
  private reported = 0
  private process: ChildProcess | null = null
  private detachChild = () => {}
  /** The model that the agent last reported; kept after it stops. */
  model: AgentModelRef | null = null
  /** The sessions that this process has held, as it reported them: a fork moves it to another. */
  readonly sessionIds = new Set<string>()
  private status: VellStatus['status'] = 'stopped'
  /** What the child wrote to its standard error, or why the last start failed. */
  private stderrBuffer = ''
  private runningEngine: AgentEngineKind | null = null
  private startInFlight: Promise<VellStatus> | null = null
  /** Counts starts and stops, so that a start knows when it is no longer wanted. */
  private startCount = 0
  private startupPhase: VellStartupPhase | null = null
  private startupSawOutput = false
  private markReady: (() => void) | null = null
  private abortStartup: (() => void) | null = null

  constructor(timeouts: VellStartupTimeouts = {}) {
    super()
    this.startupTimeouts = {
      waitingNoticeMs: timeouts.waitingNoticeMs ?? STARTUP_WAITING_NOTICE_MS,
      readyMs: timeouts.readyMs ?? STARTUP_READY_TIMEOUT_MS,
    }
    this.protocol = new RpcProtocol({
      input: () => this.input(),
      onReady: () => this.markReady?.(),
      onEvent: (event) => {
        if (event.type === 'tool_execution_start' && this.process) expectChildren(this.process)
        this.joiner.take(event)
      },
      onParseError: (line) => this.emit('parse-error', line),
      onOwingChange: () => this.emit('owing-change'),
    })
  }

  private report(event: AgentEvent): void {
    this.reported++
    this.emit('event', event)
    if (typeof event.type === 'string' && !OWN_EVENTS.has(event.type)) this.emit(event.type, event)
  }

  getStatus(): VellStatus {
    return {
      status: this.status,
      pid: this.process?.pid ?? null,
      error: (this.status === 'error' && this.stderrBuffer) || null,
      engine: this.getEngineKind(),
      startupPhase: this.startupPhase,
    }
  }

  /** True while the agent does work that has no turn events, such as a compaction. */
  get owesAnswer(): boolean {
    return this.protocol.owesAnswer
  }

  /** Whether the latest run's latest answer ended in an error; known by the time the run ends. */
  get hasFailedAnswer(): boolean {
    return this.protocol.hasFailedAnswer
  }

  getStreamingText(): StreamingTextSnapshot {
    return this.protocol.getStreamingText()
  }

  getEngineKind(): AgentEngineKind {
    return this.runningEngine ?? getConfiguredEngineKind()
  }

  /** Resolves with the resulting status; a failed start resolves too, with an error status. */
  start(options: VellStartOptions = {}): Promise<VellStatus> {
    if (this.status === 'running') return Promise.resolve(this.getStatus())
    if (this.startInFlight) return this.startInFlight
    const start = this.doStart(options).finally(() => {
      if (this.startInFlight === start) this.startInFlight = null
    })
    // A listener of the status may have stopped it, or even started another.
    if (this.status === 'starting') this.startInFlight ??= start
    return start
  }

  stop(): void {
    this.startCount++
    this.kill()
    // A start that follows at once is a new one, not the one just ended.
    this.startInFlight = null
    this.setStatus('stopped')
  }

  async stopAndWait(timeoutMs = FORCE_KILL_TIMEOUT_MS + 500): Promise<void> {
    const exited = this.process && waitForExit(this.process, timeoutMs)
    this.stop()
    await exited
  }

  /** Completes with the agent's reply, a refusal included. */
  sendCommand<Data = Record<string, unknown>>(
    command: AgentRpcCommand,
  ): Promise<AgentRpcResponse<Data>> {
    const reply = this.protocol.sendCommand<Data>(command)
    if (command.type === 'prompt') this.emit('prompt-sent', String(command.message), reply)
    if (command.type === 'get_state') {
      reply.then(({ data }) => this.noteState(data)).catch(() => {})
    }
    return reply
  }

  /**
   * Gives an extension one of its slash commands, also in the middle of a turn. It is no turn of the
   * user: it never counts as work, and neither its result nor its output is told to anybody.
   */
  sendControlPrompt(message: string): Promise<AgentRpcResponse> {
    const reply = this.protocol.sendCommand({ type: 'prompt', message }, { isControl: true })
    this.emit('prompt-sent', message, reply)
    return reply
  }

  private noteState(state: unknown): void {
    if (!isRecord(state)) return
    const { model, sessionId } = state
    if (typeof sessionId === 'string') this.sessionIds.add(sessionId)
    if (!isRecord(model)) return
    const { provider, id } = model
    if (typeof provider === 'string' && typeof id === 'string') this.model = { provider, id }
  }

  sendExtensionUiResponse(id: string, response: Omit<ExtensionUiResponse, 'type' | 'id'>): void {
    // An extension may ask while its agent still starts.
    const stdin = this.process?.stdin
    if (stdin?.writable) {
      stdin.write(encodeFrame({ type: 'extension_ui_response', id, ...response }))
      const failure = stdin.errored as NodeJS.ErrnoException | null
      if (failure?.code === 'EPIPE') this.setStatus('stopped')
      else if (failure) throw failure
    }
    this.emit('dialog-answered', id)
  }

  private input(): Writable | null {
    const stdin = this.process?.stdin
    return this.status === 'running' && stdin?.writable ? stdin : null
  }

  private setStatus(status: VellStatus['status']): void {
    if (status === this.status) return
    this.status = status
    this.emit('status-change', status)
  }

  private async doStart(options: VellStartOptions): Promise<VellStatus> {
    const count = ++this.startCount
    const isWanted = () => this.startCount === count
    this.kill()
    this.stderrBuffer = ''
    this.model = null
    this.sessionIds.clear()
    this.setStatus('starting')

    const describeObstacle = await findStartObstacle(options)
    if (!isWanted()) return this.getStatus()
    if (describeObstacle) return this.failPreflight(describeObstacle(t), describeObstacle(tEnglish))

    for (let attempt = 1; ; attempt++) {
      const outcome = await this.spawnAndAwaitReady(options, isWanted)
      if (outcome === 'ready' || !isWanted()) return this.getStatus()
      this.kill()
      if (outcome === 'crashed' && attempt < STARTUP_MAX_ATTEMPTS) {
        console.log(`[Vell] Attempt ${attempt} of ${STARTUP_MAX_ATTEMPTS} crashed, trying again`)
        this.emit('tries-again')
        continue
      }
      const captured = this.stderrBuffer.trim()
      this.stderrBuffer =
        outcome === 'timeout'
          ? this.describeStartupTimeout(captured)
          : captured || t('errors.vell.crashedBeforeReady')
      this.setStatus('error')
      return this.getStatus()
    }
  }

  private failPreflight(reason: string, englishReason: string): VellStatus {
    this.stderrBuffer = reason
    console.error('[Vell] Pre-flight failed:', englishReason)
    appLog.error('vell', 'Pre-flight failed', englishReason)
    this.setStatus('error')
    return this.getStatus()
  }

  private describeStartupTimeout(detail: string): string {
    const seconds = this.startupTimeouts.readyMs / MS_PER_SECOND
    if (this.startupSawOutput) {
      const message = t('errors.vell.startupTimeoutBusy', { seconds })
      return detail ? t('errors.vell.startupTimeoutBusyWithStderr', { message, detail }) : message
    }
    return detail
      ? t('errors.vell.startupTimeoutSilentWithStderr', { seconds, detail })
      : t('errors.vell.startupTimeoutSilentNoOutput', { seconds })
  }

  private async spawnAndAwaitReady(
    options: VellStartOptions,
    isWanted: () => boolean,
  ): Promise<AttemptOutcome> {
    let child: ChildProcess
    try {
      const cli = await resolveStartCli(options)
      if (options.cwd) await expectAnswer(options.cwd)
      if (!isWanted()) return 'aborted'
      child = spawnAgent(cli, options)
      this.runningEngine = cli.kind
    } catch (error) {
      this.captureLine(messageOf(error))
      return 'crashed'
    }
    this.process = child
    this.startupSawOutput = false
    this.startupPhase = 'spawning'
    const spawnedAt = Date.now()
    const { waitingNoticeMs, readyMs } = this.startupTimeouts

    return new Promise((resolve) => {
      const probe = () => {
        child.stdin?.write(encodeFrame({ type: STARTUP_PROBE_COMMAND, id: STARTUP_PROBE_ID }))
      }
      const probing = setInterval(probe, STARTUP_PROBE_INTERVAL_MS)
      const cancelNotice = awakeTimeout(() => this.announceWaiting(), waitingNoticeMs)
      const cancelLimit = awakeTimeout(() => settle('timeout'), readyMs)
      let settled = false
      const settle = (outcome: AttemptOutcome) => {
        if (settled) return
        settled = true
        clearInterval(probing)
        cancelNotice()
        cancelLimit()
        this.markReady = null
        this.abortStartup = null
        this.startupPhase = null
        resolve(outcome)
      }
      let becameReady = false
      this.abortStartup = () => settle('aborted')
      this.markReady = () => {
        becameReady = true
        console.log('[Vell] Ready after', Date.now() - spawnedAt, 'ms')
        this.setStatus('running')
        settle('ready')
      }
      this.setupStreams(child, {
        onSpawnError: (error) => {
          this.reportSpawnError(error)
          settle('crashed')
        },
        onExit: (code, signal) => {
          console.log(
            '[Vell] Process exited with code:',
            code,
            'signal:',
            signal,
            'pid:',
            child.pid,
          )
          if (becameReady) {
            this.handleExit({ code, signal })
            return
          }
          if (code) this.captureLine(t('errors.vell.exitedBeforeReady', { code }))
          settle('crashed')
        },
      })
      probe()
    })
  }

  private announceWaiting(): void {
    this.startupPhase = 'waiting-on-engine'
    const { waitingNoticeMs, readyMs } = this.startupTimeouts
    const output = this.startupSawOutput ? 'active' : 'silent'
    console.log(
      `[Vell] Running but not ready after ${waitingNoticeMs} ms (stdout ${output}); waiting up to ${readyMs} ms for the engine`,
    )
    this.emit('startup-phase', this.startupPhase)
  }

  private reportSpawnError(error: Error): void {
    console.error('[Vell] Spawn error:', error.message)
    appLog.error('vell', 'Spawn error', error)
    this.captureLine(t('errors.vell.spawnError', { detail: error.message }))
  }

  private handleExit(exit: VellExit): void {
    this.setStatus('stopped')
    this.protocol.resetStreamingText()
    this.emit('exit', exit)
    this.protocol.rejectAllPending(t('errors.vell.processExited'))
  }

  private setupStreams(
    child: ChildProcess,
    ends: {
      onSpawnError(error: Error): void
      onExit(code: number | null, signal: NodeJS.Signals | null): void
    },
  ): void {
    const lines = new LineReader({
      onLine: (line) => this.protocol.handleLine(line),
      onOverlongLine: (start) => this.emit('parse-error', start),
    })
    const pace = paceOutput(child)
    const detach = followChild(child, {
      ...ends,
      onOutput: (chunk) => {
        this.startupSawOutput = true
        const before = this.reported
        lines.push(chunk)
        this.joiner.flush()
        pace.rest(this.reported - before)
      },
      onOutputEnd: () => {
        lines.end()
        this.joiner.flush()
      },
      onErrorText: (text) => {
        this.capture(text)
        console.error('[Vell STDERR]:', text.slice(0, 200))
        this.emit('stderr', text)
      },
    })
    this.detachChild = () => {
      detach()
      pace.goOn()
      lines.close()
      this.joiner.drop()
    }
  }

  /** Adds a message of ours to the captured output, on a line of its own. */
  private captureLine(text: string): void {
    const startsLine = this.stderrBuffer === '' || this.stderrBuffer.endsWith('\n')
    this.capture(`${startsLine ? '' : '\n'}${text}\n`)
  }

  private capture(text: string): void {
    this.stderrBuffer = (this.stderrBuffer + text).slice(-STDERR_LIMIT)
  }

  /** Ends the child and all it started; the status stays as it is. */
  private kill(): void {
    this.abortStartup?.()
    this.protocol.rejectAllPending(t('errors.vell.processKilled'))
    const child = this.process
    if (child) {
      this.process = null
      this.detachChild()
      terminateTree(child)
    }
    this.protocol.resetDecoder()
  }
}
