/*
 * Carries out the commands that reach the agent as frames and makes a reply of each outcome. A
 * frame's type picks a handler from the common table or from that of the engine in use; the
 * handler reads its fields, acts on the agent, and returns the data of the reply or throws.
 * Handlers share nothing but the agent, whose `run`, `session` and `shell` they read and replace.
 * A new command needs only an entry in a table.
 */
import { writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { messageOf } from '../../shared/values'
import type { Agent, Prompt } from './agent'
import { compact } from './compaction'
import { sessionHtml } from './export-html'
import type { ImageBlock, Message } from './messages'
import { after, availableModels, findModel, THINKING_LEVELS } from './models'
import { runShell } from './shell'
import { runSlashCommand, slashCommands } from './slash-commands'
import { sessionStats } from './stats'
import { SUBAGENT_COMMANDS } from './subagents/events'
import type { Frame } from './wire'

type Command = (agent: Agent, frame: Frame) => unknown

function requireText(frame: Frame, field: string): string {
  // Frames come from outside with fields of any kind, so the type is checked here and not assumed.
  // An empty text passes.
  const value = frame[field]
  if (typeof value !== 'string') throw new Error(`${frame.type} needs the text "${field}"`)
  return value
}

function readPrompt(frame: Frame): Prompt {
  const images = Array.isArray(frame.images) ? (frame.images as ImageBlock[]) : undefined
  return { text: requireText(frame, 'message'), images }
}

function state(agent: Agent) {
  const { session, model, thinkingLevel } = agent
  return {
    sessionFile: session.file ?? undefined,
    sessionId: session.header.id,
    sessionName: session.name(),
    messageCount: session.messages().length,
    model,
    thinkingLevel,
    isStreaming: agent.run !== null,
    isCompacting: false,
    pendingMessageCount: agent.steering.length + agent.followUps.length,
  }
}

function prompt(agent: Agent, frame: Frame) {
  const asked = readPrompt(frame)
  // Slash commands come before the check for a run, so they work while the agent is busy as well.
  if (runSlashCommand(agent, asked.text)) {
    // This engine tells the outcome of every prompt by an event of its own.
    if (agent.engine === 'qor') agent.send({ type: 'prompt_result', status: 'completed' })
    return { agentInvoked: false }
  }
  if (!agent.run) {
    // Not awaited: the reply says that the prompt was taken, and the answer follows in events.
    // Waiting here would hold the reply back until the run is over.
    void agent.start(asked)
    return undefined
  }
  // During a run the sender must say what the prompt is for: `steer` or `followUp` picks the
  // queue. Without it the lookup finds no list, and the prompt is refused.
  const list = { steer: agent.steering, followUp: agent.followUps }[String(frame.streamingBehavior)]
  if (!list) throw new Error('The agent is still at work. Steer it, or wait until it has finished.')
  agent.queue(list, asked)
  return undefined
}

/** The one engine leaves out what it was stopped in; its session file has it all the same. */
function messages({ engine, session }: Agent) {
  const all = session.messages()
  const isStopped = (message: Message) =>
    message.role === 'assistant' && message.stopReason === 'aborted'
  return { messages: engine === 'qor' ? all.filter((message) => !isStopped(message)) : all }
}

/** What comes too late for the run it was meant for starts one of its own. */
const queueInto = (list: 'steering' | 'followUps') => (agent: Agent, frame: Frame) => {
  const asked = readPrompt(frame)
  if (agent.run) agent.queue(agent[list], asked)
  else void agent.start(asked)
}

async function bash(agent: Agent, frame: Frame) {
  // Kept on the agent, since `abort_bash` arrives as a separate frame and has no other way to
  // reach the running command.
  agent.shell = new AbortController()
  return runShell(requireText(frame, 'command'), agent.cwd, agent.shell.signal)
}

async function fork(agent: Agent, frame: Frame) {
  const points = agent.session.forkPoints()
  // Without an entry id the last point is taken. An unknown id, or a session with no points, ends
  // in the error below.
  const point = frame.entryId ? points.find((one) => one.entryId === frame.entryId) : points.at(-1)
  if (!point) throw new Error('There is no such message to fork from')
  // The run is stopped only once the point is known, so a refused fork leaves it at work. It must
  // have ended before the session is exchanged, or one run would span two sessions.
  await agent.stop()
  agent.session = agent.session.fork(agent.sessionFolder, agent.cwd, point.entryId)
  return { text: point.text, cancelled: false }
}

async function clone(agent: Agent) {
  await agent.stop()
  agent.session = agent.session.fork(agent.sessionFolder, agent.cwd)
  return { cancelled: false }
}

function setName(agent: Agent, frame: Frame) {
  const name = requireText(frame, 'name').trim()
  agent.session.append('session_info', { name })
  agent.send({ type: 'session_info_changed', name, sessionId: agent.session.header.id })
}

function exportHtml(agent: Agent, frame: Frame) {
  const given = typeof frame.outputPath === 'string' ? frame.outputPath : ''
  // A relative path starts at the agent's folder, not at that of the process; an absolute one
  // stays as it is. A missing or empty path falls back to a name made from the session id.
  const path = resolve(agent.cwd, given || `session-${agent.session.header.id}.html`)
  writeFileSync(path, sessionHtml(agent.session))
  return { path }
}

function setModel(agent: Agent, frame: Frame) {
  const model = findModel(
    agent.engine,
    requireText(frame, 'provider'),
    requireText(frame, 'modelId'),
  )
  if (!model) throw new Error(`Model not found: ${frame.provider}/${frame.modelId}`)
  agent.setModel(model)
  return model
}

function setLevel(agent: Agent, frame: Frame) {
  const level = requireText(frame, 'level')
  // The level must be spelled as in the list, small letters included: `High` is refused.
  if (!THINKING_LEVELS.includes(level)) throw new Error(`Unknown thinking level: ${level}`)
  agent.setThinkingLevel(level)
}

const COMMANDS: Record<string, Command> = {
  get_state: state,
  prompt,
  steer: queueInto('steering'),
  follow_up: queueInto('followUps'),
  abort: (agent) => agent.stop(),
  bash,
  abort_bash: (agent) => agent.shell?.abort(),
  get_messages: messages,
  get_session_stats: sessionStats,
  set_session_name: setName,
  export_html: exportHtml,
  compact: (agent, frame) => compact(agent, frame.customInstructions),
  set_model: setModel,
  cycle_model: (agent) => {
    // Goes round in a circle: after the last model comes the first. A model that is not in the
    // list has the index -1, so it too is followed by the first.
    agent.setModel(after(availableModels(agent.engine), agent.model))
    return { model: agent.model, thinkingLevel: agent.thinkingLevel }
  },
  get_available_models: ({ engine }) => ({ models: availableModels(engine) }),
  set_thinking_level: setLevel,
  cycle_thinking_level: (agent) => {
    agent.setThinkingLevel(after(THINKING_LEVELS, agent.thinkingLevel))
    return { level: agent.thinkingLevel }
  },
}

const listCommands: Command = (agent) => ({ commands: slashCommands(agent) })

/**
 * The same work can bear another name in each engine: `fork` in the one is `branch` in the other.
 * A name from the other engine's table is answered as unknown.
 */
const ENGINE_COMMANDS: Record<Agent['engine'], Record<string, Command>> = {
  vell: {
    fork,
    clone,
    get_fork_messages: (agent) => ({ messages: agent.session.forkPoints() }),
    get_commands: listCommands,
  },
  qor: {
    branch: fork,
    get_available_commands: listCommands,
    ...SUBAGENT_COMMANDS,
  },
}

/** The reply to a command; a failure is a reply too. */
export async function answerCommand(agent: Agent, frame: Frame): Promise<Frame> {
  const reply = { type: 'response', id: frame.id, command: frame.type }
  try {
    const known = { ...COMMANDS, ...ENGINE_COMMANDS[agent.engine] }
    // Looks at own keys only; a type such as `toString` would otherwise find a function that every
    // object inherits.
    const command = Object.hasOwn(known, frame.type) ? known[frame.type] : undefined
    if (!command) throw new Error(`Unknown command: ${frame.type}`)
    // The `await` has to stay inside the `try`: without it, the failure of an asynchronous handler
    // would pass by the `catch` and no reply would be sent.
    return { ...reply, success: true, data: await command(agent, frame) }
  } catch (error) {
    return {
      ...reply,
      success: false,
      error: messageOf(error),
    }
  }
}
