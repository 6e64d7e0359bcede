import { resolve } from 'node:path'
import type { AgentContext } from '../../resources/agent-extensions/src/interface'
import { messageOf } from '../../shared/values'
import type { AgentArguments } from './arguments'
import { Dialogs } from './dialogs'
import type { AssistantMessage, ImageBlock, Message, UserMessage } from './messages'
import { availableModels, findModel, type Model, THINKING_LEVELS } from './models'
import { Run, Steered } from './run'
import { Session } from './session'
import { type Engine, newestSession, projectSessionFolder } from './session-folder'
import type { Toolbox } from './toolbox'
import type { Frame } from './wire'
import { Workflows } from './workflows/workflows'

export interface Prompt {
  text: string
  images?: ImageBlock[]
}

/** What it takes to answer a prompt. */
export interface Turn {
  run: Run
  agent: Agent
  prompt: Prompt
}

/** What the agent does about a prompt. */
export type Respond = (run: Run, prompt: Prompt, agent: Agent) => Promise<void>

const ABORT_TEXT: Record<Engine, string> = {
  vell: 'Request was aborted',
  qor: 'Interrupted by user',
}

/** One conversation with its model, its queue and the run in progress. */
export class Agent {
  readonly cwd = process.cwd()
  session: Session
  model: Model
  thinkingLevel: string
  run: Run | null = null
  /** Stops the shell command that the user runs beside the conversation. */
  shell: AbortController | null = null
  readonly steering: Prompt[] = []
  readonly followUps: Prompt[] = []
  readonly dialogs: Dialogs
  readonly workflows: Workflows = new Workflows(this)
  private running: Promise<void> = Promise.resolve()

  constructor(
    readonly engine: Engine,
    readonly args: AgentArguments,
    readonly toolbox: Toolbox,
    readonly send: (frame: Frame) => void,
    private readonly respond: Respond,
  ) {
    this.dialogs = new Dialogs(send)
    this.session = this.openSession()
    const modelEntry = this.session.entries.findLast((entry) => entry.type === 'model_change')
    this.model =
      findModel(engine, args.provider, args.model) ??
      findModel(engine, modelEntry?.provider as string, modelEntry?.modelId as string) ??
      (availableModels(engine)[0] as Model)
    const levelEntry = this.session.entries.findLast((e) => e.type === 'thinking_level_change')
    const level = args.thinking ?? levelEntry?.thinkingLevel
    this.thinkingLevel = THINKING_LEVELS.find((known) => known === level) ?? 'medium'
  }

  context(signal: AbortSignal): AgentContext {
    return {
      cwd: this.cwd,
      sessionId: this.session.header.id,
      sessionFile: this.session.file,
      signal,
      ui: this.args.print ? null : this.dialogs.during(signal),
    }
  }

  get sessionFolder(): string | null {
    if (this.args.noSession) return null
    const { sessionFolder } = this.args
    return sessionFolder ? resolve(sessionFolder) : projectSessionFolder(this.engine, this.cwd)
  }

  private openSession(): Session {
    const { args, cwd, sessionFolder: folder } = this
    if (args.fork) return Session.open(args.fork, cwd).fork(folder, cwd)
    if (args.session) return Session.open(args.session, cwd)
    const last = args.continueLast && folder ? newestSession(folder) : null
    return last ? Session.open(last, cwd) : Session.create(folder, cwd)
  }

  setModel(model: Model): void {
    this.model = model
    this.session.append('model_change', { provider: model.provider, modelId: model.id })
  }

  setThinkingLevel(level: string): void {
    this.thinkingLevel = level
    this.session.append('thinking_level_change', { thinkingLevel: level })
  }

  /** Starts to work on a prompt; the events tell the rest. */
  start(prompt: Prompt, respond: Respond = this.respond): Promise<void> {
    const run = this.newRun()
    this.run = run
    this.running = this.work(run, prompt, respond)
    return this.running
  }

  async stop(): Promise<void> {
    const hadWaiting = this.steering.length + this.followUps.length > 0
    this.steering.length = 0
    this.followUps.length = 0
    if (hadWaiting) this.tellQueue()
    this.run?.stop()
    await this.running
  }

  /** Ends all work before the process does, with every command it started. */
  async close(): Promise<void> {
    this.shell?.abort()
    this.workflows.close()
    await this.stop()
    if (this.engine === 'qor') this.session.append('custom', { customType: 'session_exit' })
  }

  async whenIdle(): Promise<void> {
    while (this.run) await this.running
  }

  queue(list: Prompt[], prompt: Prompt): void {
    list.push(prompt)
    this.tellQueue()
  }

  private tellQueue(): void {
    const texts = (list: Prompt[]) => list.map((prompt) => prompt.text)
    const steering = texts(this.steering)
    this.send({ type: 'queue_update', steering, followUp: texts(this.followUps) })
  }

  private record(message: Message): void {
    this.session.append('message', { message })
  }

  private newRun(): Run {
    return new Run({
      send: this.send,
      record: (message) => this.record(message),
      remembered: () => this.session.messages(),
      model: this.model,
      pace: this.model.pace,
      execute: (call, signal, onProgress) =>
        this.toolbox.run(
          { name: call.name, input: call.arguments },
          { ...this.context(signal), onProgress },
        ),
      isSteered: () => this.steering.length > 0,
    })
  }

  private async work(run: Run, first: Prompt, respond: Respond): Promise<void> {
    const known = this.session.messages().length
    this.send({ type: 'agent_start' })
    let prompt: Prompt | undefined = first
    while (prompt) {
      this.hear(prompt)
      const ended = await this.answer(run, prompt, respond)
      if (!ended) break
      prompt = this.steering.shift() ?? this.followUps.shift()
      if (prompt) this.tellQueue()
    }
    this.run = null
    this.send({ type: 'agent_end', messages: this.session.messages().slice(known) })
    if (this.engine === 'qor') this.send({ type: 'prompt_result', status: 'completed' })
  }

  private hear(prompt: Prompt): void {
    const message: UserMessage = {
      role: 'user',
      content: [{ type: 'text', text: prompt.text }, ...(prompt.images ?? [])],
      timestamp: Date.now(),
    }
    this.record(message)
    this.send({ type: 'message_start', message })
    this.send({ type: 'message_end', message })
  }

  /** False when the run is over, whatever still waits. */
  private async answer(run: Run, prompt: Prompt, respond: Respond): Promise<boolean> {
    try {
      await respond(run, prompt, this)
      run.finish('stop')
      return true
    } catch (error) {
      if (error instanceof Steered) return true
      if (run.signal.aborted) run.finish('aborted', ABORT_TEXT[this.engine])
      else run.finish('error', messageOf(error))
      return false
    }
  }

  lastAnswer(): AssistantMessage | undefined {
    return this.session.messages().findLast((message) => message.role === 'assistant')
  }
}
