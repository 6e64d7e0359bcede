import { rpcSkillPath, skillDisplayName } from '../../../shared/extensions/skill-names'
import type { AgentCommand, SkillInfo } from '../../../shared/types/extensions'
import { isRecord } from '../../../shared/values'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { isString } from '../../base/arguments'

const isVellBuiltInExtensionCommand = (command: unknown): boolean =>
  isRecord(command) && isRecord(command.sourceInfo) && command.sourceInfo.source === 'inline'

/** What the agent can be told by a slash; none when it doesn't say. */
export async function fetchReportedCommands(manager: VellRpcManager): Promise<AgentCommand[]> {
  const type = manager.getEngineKind() === 'qor' ? 'get_available_commands' : 'get_commands'
  const reply = await manager.sendCommand({ type }).catch(() => null)
  const commands = reply?.success ? reply.data?.commands : undefined
  return Array.isArray(commands) ? commands : []
}

/** An agent that doesn't know a command would hand it to its model as a prompt. */
export const hasExtensionCommand = async (
  manager: VellRpcManager,
  name: string,
): Promise<boolean> =>
  (await fetchReportedCommands(manager)).some(
    (command) => isRecord(command) && command.name === name && command.source === 'extension',
  )

/** The commands that the user is offered. */
export const fetchCommands = async (manager: VellRpcManager): Promise<AgentCommand[]> =>
  (await fetchReportedCommands(manager)).filter((one) => !isVellBuiltInExtensionCommand(one))

/** Adds the skills of installed packages, which only the running agent knows. */
export function mergeRpcSkills(skills: SkillInfo[], commands: AgentCommand[]): SkillInfo[] {
  const merged = new Map(skills.map((skill) => [skill.name, skill]))
  for (const command of commands) {
    if (!isRecord(command) || command.source !== 'skill' || !isString(command.name)) continue
    const name = skillDisplayName(command.name)
    if (!name || merged.has(name)) continue
    merged.set(name, {
      name,
      description: isString(command.description) ? command.description : '',
      path: isString(command.path) && command.path ? command.path : rpcSkillPath(name),
      source: 'package',
      enabled: true,
    })
  }
  return [...merged.values()]
}
