import { vellAgent } from '../../dev/agent/testing'
import { gone } from '../../test/processes'
import { setVellExecutableOverride } from '../agent/find/cli'
import { GUI_DATA_ENV_VAR } from '../base/data-dir'
import { WorkspaceManager } from './workspace-manager'

/** Workspaces as the application opens them, with practice agents. */
export async function openWorkspaces(dataDir: string): Promise<WorkspaceManager> {
  process.env[GUI_DATA_ENV_VAR] = dataDir
  setVellExecutableOverride(await vellAgent(), 'vell')
  const manager = new WorkspaceManager()
  await manager.initialize()
  return manager
}

/** Fails when an agent outlives them. */
export async function closeWorkspaces(manager: WorkspaceManager): Promise<void> {
  const pids = manager.getSessionRuntimes().map(({ pid }) => pid)
  manager.stopAll()
  await Promise.all(pids.map((pid) => pid && gone(pid)))
}
