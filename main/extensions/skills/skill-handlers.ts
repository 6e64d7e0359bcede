/*
 * Answers requests for skills, commands and MCP servers by joining what lies on the disk with what
 * a running agent reports. Each request looks up the active workspace and agent anew, and no list
 * is kept here between calls. Reading a skill goes through the same listing, so that list decides
 * which files may be opened.
 */
import { extname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRpcSkillPath } from '../../../shared/extensions/skill-names'
import type { SkillInfo } from '../../../shared/types/extensions'
import { findConfiguredEngineKind } from '../../agent/find/cli'
import { check, isString } from '../../base/arguments'
import { handle } from '../../base/handle'
import { readOutsideFile } from '../../base/outside-file'
import { expectAnswer } from '../../base/silent-drive'
import type { WorkspaceManager } from '../../workspaces/workspace-manager'
import { engineKindOf } from '../engine-kind'
import { listMcpServers } from '../mcp-servers'
import { fetchCommands, mergeRpcSkills } from './agent-commands'
import { listSkills } from './skill-files'

const SKILL_FILE_EXTENSION = '.md'
/** An agent that is silent must not keep back the skills that lie on the disk. */
const AGENT_PATIENCE_MS = 2000

/** The skills, commands and MCP servers that the agent in front of the user has. Read only. */
export function registerSkillsMcpHandlers({
  workspaceManager,
}: {
  workspaceManager: Pick<WorkspaceManager, 'getActiveVellManager' | 'getActiveWorkspace'>
}): void {
  const commands = async () => {
    const manager = workspaceManager.getActiveVellManager()
    // An agent that isn't running is not asked at all, and the list is empty.
    return manager?.getStatus().status === 'running' ? fetchCommands(manager) : []
  }

  async function currentSkills(): Promise<SkillInfo[]> {
    const cwd = workspaceManager.getActiveWorkspace()?.path ?? process.cwd()
    await expectAnswer(cwd)
    // Asked before the disk is scanned, so that both waits overlap. After 2000 ms the sleep yields
    // an empty list; its timer doesn't keep the process alive.
    const reported = Promise.race([commands(), sleep(AGENT_PATIENCE_MS, [], { ref: false })])
    const found = await listSkills(cwd, await engineKindOf(workspaceManager.getActiveVellManager()))
    return mergeRpcSkills(found, await reported)
  }

  handle('skills:list', currentSkills)
  handle('skills:read', async (filePath) => {
    check(isString(filePath), 'filePath must be a string')
    const isListed = (await currentSkills()).some(({ path }) => path === filePath)
    // Being listed is not enough, as an agent can report any path for a skill: "rpc:deploy" is
    // listed but has no .md ending, so it is refused.
    const isFile = extname(filePath).toLowerCase() === SKILL_FILE_EXTENSION
    check(isListed && isFile && !isRpcSkillPath(filePath), 'Not a listed skill file')
    return readOutsideFile(filePath)
  })
  handle('commands:list', commands)
  handle('mcp:servers-list', async () =>
    listMcpServers(
      await findConfiguredEngineKind(),
      workspaceManager.getActiveWorkspace()?.path ?? null,
    ),
  )
}
