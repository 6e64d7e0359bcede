/*
 * Holds the commands that the agent carries out itself when a prompt starts with a slash. One
 * table serves both sides: `slashCommands` lists its entries for the agent's engine together with
 * the skills found on disk, and `runSlashCommand` looks a prompt up in it. Skills are only listed
 * here; a prompt such as `/skill:name` matches no entry and is left to the caller.
 */
import type { Agent } from './agent'
import type { Engine } from './session-folder'
import { findSkills } from './skills'
import { inspectSubagents } from './subagents/widgets'

interface SlashCommand {
  name: string
  description: string
  /** Where only one engine has it. */
  engine?: Engine
  /**
   * Nothing waits for a result: `runSlashCommand` returns as soon as this does.
   */
  run(agent: Agent, words: string[]): void
}

const COMMANDS: SlashCommand[] = [
  {
    name: 'about',
    description: 'Say what this agent is',
    run: (agent) => agent.send({ type: 'command_output', text: ABOUT }),
  },
  {
    name: 'workflows',
    description: 'Run a workflow ("run tour"), or stop or resume a run',
    run: (agent, words) => agent.workflows.obey(words),
  },
  {
    name: 'subagents-inspect-rpc',
    description: 'Tell the application what a background subagent has done',
    engine: 'vell',
    run: inspectSubagents,
  },
]

/**
 * A command without an engine falls back to the one asked for, so it passes for both.
 */
const commandsOf = (engine: Engine) => COMMANDS.filter((one) => (one.engine ?? engine) === engine)

export const ABOUT =
  'This is the practice agent that ships with a development checkout. No language model stands behind it: it reads, searches and edits the files of the workspace and runs commands when asked in a few plain words. Write "help" to see them.'

export function slashCommands({ engine, cwd }: Agent) {
  const skills = findSkills(engine, cwd).map(({ name, description, path }) => ({
    name: `skill:${name}`,
    description,
    source: 'skill',
    path,
  }))
  const own = commandsOf(engine).map(({ name, description }) => ({
    name,
    description,
    source: 'extension',
  }))
  return [...own, ...skills]
}

/** Whether the prompt was a command that needs no run of the agent. */
export function runSlashCommand(agent: Agent, text: string): boolean {
  // `/workflows run tour` gives `/workflows` as `first` and `['run', 'tour']` as `words`. The
  // whole first word must match, so `/workflowsx` is no command.
  const [first, ...words] = text.trim().split(/\s+/)
  const command = commandsOf(agent.engine).find(({ name }) => `/${name}` === first)
  command?.run(agent, words)
  return command !== undefined
}
