import type { Agent } from './agent'
import { findSkills } from './skills'

interface SlashCommand {
  name: string
  description: string
  run(agent: Agent): void
}

const COMMANDS: SlashCommand[] = [
  {
    name: 'about',
    description: 'Say what this agent is',
    run: (agent) => agent.send({ type: 'command_output', text: ABOUT }),
  },
]

export const ABOUT =
  'This is the practice agent that ships with a development checkout. No language model stands behind it: it reads, searches and edits the files of the workspace and runs commands when asked in a few plain words. Write "help" to see them.'

export function slashCommands({ engine, cwd }: Agent) {
  const skills = findSkills(engine, cwd).map(({ name, description, path }) => ({
    name: `skill:${name}`,
    description,
    source: 'skill',
    path,
  }))
  const own = COMMANDS.map(({ name, description }) => ({ name, description, source: 'extension' }))
  return [...own, ...skills]
}

/** Whether the prompt was a command that needs no run of the agent. */
export function runSlashCommand(agent: Agent, text: string): boolean {
  const name = /^\/(\S+)\s*$/.exec(text.trim())?.[1]
  const command = COMMANDS.find((one) => one.name === name)
  command?.run(agent)
  return command !== undefined
}
