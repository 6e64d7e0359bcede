import { randomUUID } from 'node:crypto'
import { messageOf } from '../../../shared/values'
import type { Agent } from '../agent'
import { estimateTokens, type Message, messageText } from '../messages'
import { Run } from '../run'
import { Session } from '../session'

/** Subagents write more slowly than their parent, so that there is time to watch them. */
const SLOWNESS = 6

export type Work = (run: Run) => Promise<void>

/** An agent within the agent: one task, with a session of its own and its parent's tools. */
export class Subagent {
  readonly id = `sub-${randomUUID().slice(0, 8)}`
  readonly session: Session
  readonly startedAt = Date.now()
  endedAt: number | undefined
  status: 'running' | 'completed' | 'failed' | 'aborted' = 'running'
  private currentTool: string | undefined
  private toolCount = 0

  constructor(
    private readonly parent: Agent,
    readonly name: string,
    readonly task: string,
    private readonly work: Work,
  ) {
    // In a folder beside the parent's file, so that no list of sessions shows it.
    const { file } = parent.session
    this.session = Session.create(file?.replace(/\.jsonl$/, '-subagents') ?? null, parent.cwd, file)
  }

  /** What it has said, a line for each message. */
  private get output(): string[] {
    const said = this.session.messages().filter(({ role }) => role === 'assistant')
    return said.map(messageText).filter((text) => text !== '')
  }

  get finalOutput(): string | undefined {
    return this.status === 'completed' ? this.output.at(-1) : undefined
  }

  get progress() {
    const { id, name, task, status, currentTool, toolCount } = this
    return {
      ...{ id, agent: name, description: task, status, currentTool, toolCount },
      tokens: estimateTokens(this.session.messages()),
      durationMs: (this.endedAt ?? Date.now()) - this.startedAt,
      recentOutput: this.output,
    }
  }

  /** Never fails: the status tells how it went. */
  async run(onChange: () => void, signal?: AbortSignal): Promise<void> {
    const { parent, session } = this
    const record = (message: Message) => {
      session.append('message', { message })
      onChange()
    }
    const run = new Run({
      send: ({ type, toolName }) => {
        if (type === 'tool_execution_end') this.currentTool = undefined
        if (type !== 'tool_execution_start') return
        this.currentTool = String(toolName)
        this.toolCount++
        onChange()
      },
      record,
      remembered: () => session.messages(),
      model: parent.model,
      pace: parent.model.pace * SLOWNESS,
      execute: async ({ name, arguments: input }, signal, onProgress) => {
        await run.rest(5)
        return parent.toolbox.run({ name, input }, { ...parent.context(signal), onProgress })
      },
      isSteered: () => false,
    })
    signal?.addEventListener('abort', () => run.stop(), { once: true })
    record({ role: 'user', content: [{ type: 'text', text: this.task }], timestamp: Date.now() })
    try {
      await this.work(run)
      run.finish('stop')
      this.status = 'completed'
    } catch (error) {
      run.finish(run.signal.aborted ? 'aborted' : 'error', messageOf(error))
      this.status = run.signal.aborted ? 'aborted' : 'failed'
    }
    this.endedAt = Date.now()
    onChange()
  }
}
