import type { Agent } from './agent'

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

export function slashCommands() {
  return COMMANDS.map(({ name, description }) => ({ name, description, source: 'extension' }))
}

/** Whether the prompt was a command that needs no run of the agent. */
export function runSlashCommand(agent: Agent, text: string): boolean {
  const name = /^\/(\S+)\s*$/.exec(text.trim())?.[1]
  const command = COMMANDS.find((one) => one.name === name)
  command?.run(agent)
  return command !== undefined
}
