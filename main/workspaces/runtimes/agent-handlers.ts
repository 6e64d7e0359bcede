import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { t } from '../../../shared/i18n'
import { reportsNoAgentRun } from '../../../shared/prompts/prompt-outcome'
import type { AgentRpcResponse, PromptOptions, VellStatus } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'
import { detectVellInstallations, getConfiguredEngineKind } from '../../agent/find/cli'
import { getAgentInstallInfo } from '../../agent/install/install-info'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { check, isString } from '../../base/arguments'
import { handle } from '../../base/handle'
import { canEnter } from '../../base/silent-drive'
import { loadAppSettings } from '../../settings/app-settings'
import type { WorkspaceManager } from '../workspace-manager'
import { applySettings, keepModel, validateStartOptions } from './start-options'

const STOP_PATIENCE_MS = 10_000
const STOP_POLL_MS = 100

interface AgentHandlerDeps {
  workspaceManager: WorkspaceManager
  /** Fails when there is no agent in front of the user. */
  getActiveVell(): VellRpcManager
}

export const stoppedStatus = (): VellStatus => ({
  status: 'stopped',
  pid: null,
  error: null,
  engine: getConfiguredEngineKind(),
  startupPhase: null,
})

/** The folder, or the home folder in place of one that is gone. */
async function folderOrHome(path: string | undefined): Promise<string> {
  if (path && (await canEnter(path))) return path
  return process.env.HOME || process.env.USERPROFILE || process.cwd()
}

async function startAgent(manager: WorkspaceManager, value: unknown): Promise<VellStatus> {
  const chosen = validateStartOptions(value)
  // Before any wait, in which the user may go to another one.
  const workspace = manager.requireActiveWorkspace()
  const settings = await loadAppSettings()
  const tab = manager.getWorkspaceSessionRuntime(workspace.id)
  const base = manager.withSessionEngine(tab?.runtimeId, { ...chosen, cwd: workspace.path })
  const options = applySettings(base, settings)
  await manager.startVellForWorkspace(workspace.id, options, chosen.sessionPath)
  const agent = manager.getVellManager(workspace.id)
  if (!agent) throw new Error(t('errors.vell.failedToCreateManager'))
  return agent.getStatus()
}

/** Goes on with the tab's own session; without a tab it opens a fresh one, as a first prompt does. */
async function restartAgent(manager: WorkspaceManager, value: unknown): Promise<VellStatus> {
  const chosen = { continueSession: false, ...validateStartOptions(value) }
  // Before any wait, in which the user may go to another one.
  const workspace = manager.requireActiveWorkspace()
  const tab = manager.getWorkspaceSessionRuntime(workspace.id)
  if (!tab) return startAgent(manager, chosen)
  const agent = manager.getSessionManager(tab.runtimeId)
  if (!agent) throw new Error(t('errors.vell.noManagerForWorkspace'))
  const settings = await loadAppSettings()
  const bound = manager.withSessionEngine(tab.runtimeId, { cwd: workspace.path, ...chosen })
  await manager.restartSessionRuntime(
    tab.runtimeId,
    applySettings(keepModel(bound, agent), settings),
  )
  return agent.getStatus()
}

/** An agent may answer a stop before the turn has ended, and refuse every prompt until then. */
async function stopTurn(agent: VellRpcManager): Promise<AgentRpcResponse> {
  // The next turn may begin at once, and the agent is then never found idle.
  const signal = AbortSignal.timeout(STOP_PATIENCE_MS)
  const end = once(agent, 'agent_end', { signal }).catch(() => true)
  const reply = await agent.sendCommand({ type: 'abort' })
  const isIdle = async () => reportsNoAgentRun(await agent.sendCommand({ type: 'get_state' }))
  while (reply.success && !(await Promise.race([end, isIdle().catch(() => true)]))) {
    await Promise.race([end, sleep(STOP_POLL_MS)])
  }
  return reply
}

/** The agent of the active workspace: its life and what the user says to it. */
export function registerVellHandlers({ workspaceManager, getActiveVell }: AgentHandlerDeps): void {
  handle('vell:start', (options) => startAgent(workspaceManager, options))
  handle('vell:restart', (options) => restartAgent(workspaceManager, options))
  handle('vell:stop', () => {
    const workspaceId = workspaceManager.getActiveWorkspaceId()
    if (workspaceId) workspaceManager.stopVellForWorkspace(workspaceId)
    return stoppedStatus()
  })
  handle(
    'vell:status',
    () => workspaceManager.getActiveVellManager()?.getStatus() ?? stoppedStatus(),
  )
  handle('vell:agent-info', async () =>
    getAgentInstallInfo(await folderOrHome(workspaceManager.getActiveWorkspace()?.path)),
  )
  handle('vell:detect-installations', async (options) => ({
    installations: await detectVellInstallations(isRecord(options) && options.force === true),
  }))

  handle('vell:prompt', (message, options) => {
    check(isString(message), 'message must be a string')
    const { images, streamingBehavior }: PromptOptions = isRecord(options) ? options : {}
    return getActiveVell().sendCommand({
      type: 'prompt',
      message,
      ...(images && { images }),
      ...(streamingBehavior && { streamingBehavior }),
    })
  })
  handle('vell:steer', (message, images) => {
    check(isString(message), 'message must be a string')
    const withImages = Array.isArray(images) && images.length > 0
    return getActiveVell().sendCommand({ type: 'steer', message, ...(withImages && { images }) })
  })
  handle('vell:follow-up', (message) => {
    check(isString(message), 'message must be a string')
    return getActiveVell().sendCommand({ type: 'follow_up', message })
  })
  handle('vell:abort', () => {
    const agent = getActiveVell()
    const runtimeId = workspaceManager.runtimeIdFor(agent)
    if (runtimeId && workspaceManager.withdrawSessionTask(runtimeId)) return { success: true }
    return stopTurn(agent)
  })
  handle('vell:bash', (command) => {
    check(isString(command), 'command must be a string')
    return getActiveVell().sendCommand({ type: 'bash', command })
  })
  handle('vell:abort-bash', () => getActiveVell().sendCommand({ type: 'abort_bash' }))
}
