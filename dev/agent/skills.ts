import { readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { packageFolders } from './packages'
import type { Engine } from './session-folder'

export interface AgentSkill {
  name: string
  description: string
  path: string
}

const field = (text: string, name: string) =>
  new RegExp(`^${name}:[ \\t]*(.+)$`, 'm').exec(text)?.[1]?.trim() ?? ''

function readSkill(path: string): AgentSkill[] {
  try {
    const [, head = ''] = /^---\n([\s\S]*?)\n---/.exec(readFileSync(path, 'utf8')) ?? []
    const skill = { name: field(head, 'name'), description: field(head, 'description'), path }
    return skill.name && skill.description ? [skill] : []
  } catch {
    return []
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).sort()
  } catch {
    return []
  }
}

/** The skills of the project, then those of the user, then those of installed packages; the first of a name counts. */
export function findSkills(engine: Engine, cwd: string): AgentSkill[] {
  const folders = [
    join(cwd, `.${engine}`, 'skills'),
    join(cwd, '.agents/skills'),
    join(homedir(), `.${engine}`, 'agent/skills'),
    join(homedir(), '.agents/skills'),
    ...packageFolders(engine).map((folder) => join(folder, 'skills')),
  ]
  const found = folders.flatMap((folder) =>
    namesIn(folder).flatMap((name) => readSkill(join(folder, name, 'SKILL.md'))),
  )
  return found.filter(({ name }, at) => found.findIndex((one) => one.name === name) === at)
}

/** What a skill tells the agent to do: the entries of its lists that are a command in backticks. */
export function skillSteps({ path }: AgentSkill): string[] {
  const steps = readFileSync(path, 'utf8').matchAll(/^(?:[-*]|\d+\.)[ \t]+`([^`\n]+)`/gm)
  return [...steps].map(([, step]) => step!)
}
