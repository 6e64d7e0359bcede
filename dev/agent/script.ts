import { spawn } from 'node:child_process'
import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import type { Agent } from './agent'
import { answerCommand } from './commands'
import type { Run, ToolCall, ToolOutcome } from './run'
import type { StandInName } from './stand-ins'
import { exitWhenWritten, type Frame, frameLines } from './wire'

/** Waits for a while, for a file to be there, or for ever. */
type Wait = { wait: number | { file: string } | 'forever' }

/** One step of the work on a prompt. */
type RunStep =
  | Wait
  | { say: string }
  | { think: string }
  | { call: ScriptedCall | ScriptedCall[] }
  | { fail: string }
  | { retry: string }
  | OutputStep

interface ScriptedCall {
  name: string
  arguments?: Record<string, unknown>
  /** Without an outcome the real tool runs. */
  outcome?: ToolOutcome
}

type OutputStep =
  | { send: Frame }
  | { raw: string }
  | { rawBase64: string }
  | { stderr: string }
  | { chunked: Frame; pieceBytes: number }
  | { child: 'same group' | 'own group'; stubborn?: boolean }
  | { exit: number }
  | { signal: NodeJS.Signals }

/** One step of the start, or of the answer to a command. */
export type Step =
  | Wait
  | OutputStep
  | { reply: { success?: boolean; data?: unknown; error?: string } }
  /** Lets the agent answer the command as it does without a script. */
  | { ordinary: true }
  /** Accepts the prompt and works on it in these steps. */
  | { run: RunStep[] }

export interface AgentScript {
  /** Done before the agent reads its first command. */
  start?: Step[] | Step[][]
  /** By command type; `probe` is the application's question whether the agent is ready. */
  on?: Record<string, Step[] | Step[][]>
  /** The work on a prompt that is answered once, in print mode. */
  print?: RunStep[]
  /** The same for the stand-ins of the council's other members, which ignore `print`. */
  standIns?: Partial<Record<StandInName, RunStep[]>>
  /** What each subagent of `delegate` does before its last tool. */
  subagents?: RunStep[]
  /** Goes on living after such an answer. */
  lingers?: boolean
  /** Outlives SIGTERM and the end of its input. */
  stubborn?: boolean
}

export interface LogEntry {
  event: 'start' | 'print' | 'command' | 'signal' | 'child'
  pid: number
  command?: Record<string, unknown>
  [field: string]: unknown
}

const PROBE_ID = '__startup_probe__'

export function loadScript(): AgentScript | null {
  const given = process.env.VELL_AGENT_SCRIPT?.trim()
  if (!given) return null
  return JSON.parse(given.startsWith('{') ? given : readFileSync(given, 'utf8').trim())
}

const logFile = () => process.env.VELL_AGENT_LOG

export function log(event: LogEntry['event'], fields: Record<string, unknown>): void {
  const file = logFile()
  if (file) appendFileSync(file, `${JSON.stringify({ event, pid: process.pid, ...fields })}\n`)
}

export function readLog(file: string): LogEntry[] {
  if (!existsSync(file)) return []
  const lines = readFileSync(file, 'utf8').split('\n')
  return lines.flatMap((line) => (line ? [JSON.parse(line)] : []))
}

/** A list of lists holds one entry for each time; afterwards the ordinary agent takes over. */
function stepsFor(steps: Step[] | Step[][] | undefined, time: number): Step[] | undefined {
  return Array.isArray(steps?.[0]) ? (steps as Step[][])[time] : (steps as Step[] | undefined)
}

async function wait({ wait: until }: Wait): Promise<void> {
  if (until === 'forever') await new Promise(() => setInterval(() => {}, 60_000))
  else if (typeof until === 'number') await pause(until)
  else while (!existsSync(until.file)) await pause(10)
}

function startChild(step: { child: string; stubborn?: boolean }): void {
  const code = `${step.stubborn ? "process.on('SIGTERM',()=>{});" : ''}setInterval(()=>{},60000)`
  const detached = step.child === 'own group'
  const child = spawn(process.execPath, ['-e', code], { detached, stdio: 'ignore' })
  log('child', { child: child.pid })
}

async function output(step: OutputStep): Promise<void> {
  if ('send' in step) process.stdout.write(frameLines(step.send))
  else if ('raw' in step) process.stdout.write(step.raw)
  else if ('rawBase64' in step) process.stdout.write(Buffer.from(step.rawBase64, 'base64'))
  else if ('stderr' in step) process.stderr.write(step.stderr)
  else if ('chunked' in step) process.stdout.write(frameLines(step.chunked, step.pieceBytes))
  else if ('child' in step) startChild(step)
  else if ('signal' in step) process.kill(process.pid, step.signal)
  else {
    exitWhenWritten(step.exit)
    await new Promise(() => {})
  }
}

export const scriptedRun =
  (steps: RunStep[]) =>
  async (run: Run): Promise<void> => {
    for (const step of steps) {
      run.signal.throwIfAborted()
      if ('say' in step) await run.say(step.say)
      else if ('think' in step) await run.think(step.think)
      else if ('call' in step) await run.callAll([step.call].flat().map(scriptedCall))
      else if ('fail' in step) throw new Error(step.fail)
      else if ('retry' in step) run.retry(step.retry)
      else if ('wait' in step) await stoppable(wait(step), run.signal)
      else await output(step)
    }
  }

const scriptedCall = (call: ScriptedCall): ToolCall => ({ arguments: {}, ...call })

function stoppable(work: Promise<void>, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    work.then(resolve, reject)
  })
}

/** Puts a script between the application and the agent. */
export class ScriptedAgent {
  private readonly times = new Map<string, number>()

  constructor(
    private readonly script: AgentScript,
    private readonly agent: Agent,
  ) {}

  async start(): Promise<void> {
    const file = logFile()
    const earlier = file ? readLog(file).filter((entry) => entry.event === 'start').length - 1 : 0
    await this.perform(stepsFor(this.script.start, earlier) ?? [])
  }

  async handle(frame: Frame): Promise<void> {
    const name = frame.id === PROBE_ID ? 'probe' : frame.type
    const time = this.times.get(name) ?? 0
    this.times.set(name, time + 1)
    const steps = stepsFor(this.script.on?.[name], time) ?? [{ ordinary: true }]
    await this.perform(steps, frame)
  }

  private async perform(steps: Step[], frame?: Frame): Promise<void> {
    for (const step of steps) {
      if ('reply' in step) {
        this.agent.send({ type: 'response', id: frame?.id, success: true, ...step.reply })
      } else if ('ordinary' in step) {
        if (frame) this.agent.send(await answerCommand(this.agent, frame))
      } else if ('run' in step) {
        const prompt = { text: String(frame?.message ?? '') }
        this.agent.send({ type: 'response', id: frame?.id, success: true })
        await this.agent.start(prompt, scriptedRun(step.run))
      } else if ('wait' in step) await wait(step)
      else await output(step)
    }
  }
}
