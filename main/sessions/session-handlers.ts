import { t } from '../../shared/i18n'
import { pathsEqual } from '../../shared/paths'
import type { AgentMessagesData, AgentSessionState } from '../../shared/types/agent'
import type { ForkPoint } from '../../shared/types/sessions'
import { isRecord } from '../../shared/values'
import { findConfiguredEngineKind } from '../agent/find/cli'
import type { VellRpcManager } from '../agent/run/process-manager'
import { check, isOptionalString, isString } from '../base/arguments'
import { handle } from '../base/handle'
import { loadAppSettings } from '../settings/app-settings'
import type { SessionTabs } from '../workspaces/runtimes/session-tabs'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import type { ArchivedSessionsManager } from './archived-sessions'
import { readForkPointsCached } from './fork-points'
import {
  pageSessionHistoryMessages,
  trimGetMessagesResponse,
  trimMessagePayload,
} from './message-limits'
import { findLatestProjectSession } from './project-sessions'
import { SESSION_FILE_EXTENSION } from './session-folders'
import { exportHistory, readHistoryMessages, readLatestMessages } from './session-history'
import { readSessionLineage } from './session-lineage'
import { listSessions } from './session-list'
import { isWithinSessionRoots } from './session-roots'
import { withStoppedAnswers } from './stopped-answers'
import { toolCallsOf } from './tool-calls'

interface SessionHandlerDeps {
  workspaceManager: WorkspaceManager
  getActiveVell(): VellRpcManager
  archivedSessions: ArchivedSessionsManager
  tabs: SessionTabs
}

async function findResumeTarget(manager: WorkspaceManager, cwd: string): Promise<string | null> {
  const workspaces = manager.getWorkspaces()
  // A linked task can work in the folder of a project: the one that is shown is meant.
  const shownFirst = [manager.getActiveWorkspace(), ...workspaces]
  const workspace = shownFirst.find((one) => one && pathsEqual(one.path, cwd))
  if (!workspace) return null
  const open = manager.getWorkspaceSessionRuntime(workspace.id)
  if (open) return open.sessionPath
  if (!(await loadAppSettings()).resumeLastSession) return null
  // Such a task goes on only with a session of its own, and the project only with the others.
  const task = workspace.sessions && workspace
  const isTaken = (path: string) =>
    workspaces.find(({ sessions }) => sessions?.includes(path)) !== task
  return findLatestProjectSession(await findConfiguredEngineKind(), workspace.path, isTaken)
}

export function registerSessionHandlers(deps: SessionHandlerDeps): void {
  const { workspaceManager: manager, getActiveVell, archivedSessions, tabs } = deps
  registerTabHandlers(manager, tabs)
  registerStoreHandlers(manager, tabs, archivedSessions)
  registerAgentSessionHandlers(manager, getActiveVell)
}

function registerTabHandlers(manager: WorkspaceManager, tabs: SessionTabs): void {
  handle('session:new', () => tabs.createNew())
  handle('session:launch-task', (options) => {
    const isComplete =
      isRecord(options) &&
      isString(options.workspaceId) &&
      isString(options.prompt) &&
      options.prompt.trim() !== ''
    check(isComplete, 'workspaceId and a non-empty prompt are required')
    return tabs.launchTask(options)
  })
  handle('session:close-runtime', (runtimeId) => {
    check(isString(runtimeId), 'runtimeId must be a string')
    return tabs.close(runtimeId)
  })
  handle('session:has-background-work', (runtimeId) => {
    check(isString(runtimeId), 'runtimeId must be a string')
    return manager.hasBackgroundWork(runtimeId)
  })
  handle('session:switch', (sessionPath, cwd) => {
    check(isString(sessionPath), 'sessionPath must be a string')
    check(isOptionalString(cwd), 'cwd must be a string')
    return tabs.activate(sessionPath, cwd)
  })
  handle('session:list-runtimes', async () => {
    await manager.pruneEmptySessionRuntimes()
    return manager.getSessionRuntimes()
  })
  handle('session:resume-target', (cwd) => {
    check(isString(cwd), 'cwd must be a string')
    return findResumeTarget(manager, cwd)
  })
}

function registerStoreHandlers(
  manager: WorkspaceManager,
  tabs: SessionTabs,
  archivedSessions: ArchivedSessionsManager,
): void {
  const list = async () => {
    try {
      await manager.pruneEmptySessionRuntimes()
      const shown = manager.getActiveWorkspace()
      const projects = manager.getWorkspaces().filter(({ sessions }) => !sessions)
      // A task in the folder of a project would take the project's sessions.
      const isAlone = shown && !projects.some(({ path }) => pathsEqual(path, shown.path))
      const workspaces = isAlone ? [shown, ...projects] : projects
      const standingFolder = (folder: string) => manager.standingFolder(folder)
      const shownFolders = shown ? await manager.foldersOf(shown) : []
      return await listSessions(workspaces, standingFolder, shownFolders)
    } catch {
      return []
    }
  }
  handle('session:list', list)
  handle('session:list-all', list)
  handle('session:get-lineage', () => readSessionLineage())
  handle('session:delete', (sessionPath) => {
    check(isString(sessionPath), 'sessionPath must be a string')
    check(
      sessionPath.endsWith(SESSION_FILE_EXTENSION),
      'sessionPath must point to a .jsonl session file',
    )
    check(
      isWithinSessionRoots(sessionPath),
      'sessionPath must be inside the Vell sessions directory',
    )
    return tabs.delete(sessionPath)
  })

  handle('session:archive', async (sessionId) => {
    check(isString(sessionId), 'sessionId must be a string')
    await archivedSessions.archive(sessionId)
    return archivedSessions.getAll()
  })
  handle('session:unarchive', async (sessionId) => {
    check(isString(sessionId), 'sessionId must be a string')
    await archivedSessions.unarchive(sessionId)
    return archivedSessions.getAll()
  })
  handle('session:list-archived', () => archivedSessions.getAll())
}

function registerAgentSessionHandlers(
  manager: WorkspaceManager,
  getActiveVell: () => VellRpcManager,
): void {
  const runningAgent = () => {
    const agent = manager.getActiveVellManager()
    return agent?.getStatus().status === 'running' ? agent : null
  }
  /** Where an agent can't start, for want of its folder perhaps, what was said stays readable. */
  const readableSession = () => {
    const agent = manager.getActiveVellManager()
    const isReadable = agent && ['running', 'error'].includes(agent.getStatus().status)
    return isReadable ? manager.sessionPathFor(agent) : null
  }
  const storedMessages = async () => {
    const sessionPath = readableSession()
    const messages = sessionPath && (await readLatestMessages(sessionPath))
    if (!messages) return null
    const reply = { id: '', type: 'response' as const, success: true, data: { messages } }
    return trimGetMessagesResponse(reply)
  }
  /** Forking moves the agent to a new file: learn which. */
  const refreshOwner = async (agent: VellRpcManager) => {
    const runtimeId = manager.runtimeIdFor(agent)
    if (runtimeId) await manager.refreshSessionRuntime(runtimeId).catch(() => {})
  }

  handle('session:fork', async (entryId) => {
    const agent = getActiveVell()
    const type = agent.getEngineKind() === 'qor' ? 'branch' : 'fork'
    const reply = await agent.sendCommand({ type, ...(isString(entryId) && { entryId }) })
    await refreshOwner(agent)
    return reply
  })
  handle('session:clone', async () => {
    const agent = getActiveVell()
    if (agent.getEngineKind() === 'qor') {
      return { success: false, error: t('errors.session.qorNoClone') }
    }
    const reply = await agent.sendCommand({ type: 'clone' })
    await refreshOwner(agent)
    return reply
  })
  handle('session:get-fork-messages', async () => {
    const agent = getActiveVell()
    if (agent.getEngineKind() === 'qor') {
      const sessionPath = manager.sessionPathFor(agent)
      return sessionPath ? readForkPointsCached(sessionPath) : []
    }
    const { data } = await agent.sendCommand({ type: 'get_fork_messages' })
    return Array.isArray(data?.messages) ? (data.messages as ForkPoint[]) : []
  })

  handle(
    'session:get-state',
    async () =>
      (await runningAgent()?.sendCommand<AgentSessionState>({ type: 'get_state' })) ?? null,
  )
  handle(
    'session:get-stats',
    async () => (await runningAgent()?.sendCommand({ type: 'get_session_stats' })) ?? null,
  )
  handle('session:get-messages', async () => {
    const agent = runningAgent()
    if (!agent) return storedMessages()
    const reply = await agent.sendCommand<AgentMessagesData>({ type: 'get_messages' })
    const sessionPath = agent.getEngineKind() === 'qor' ? manager.sessionPathFor(agent) : null
    return trimGetMessagesResponse(
      sessionPath ? await withStoppedAnswers(reply, sessionPath) : reply,
    )
  })
  handle(
    'session:get-streaming-text',
    () => manager.getActiveVellManager()?.getStreamingText() ?? null,
  )
  handle('session:get-history', async (page) => {
    const sessionPath = readableSession()
    const messages = sessionPath && (await readHistoryMessages(sessionPath))
    if (!messages) return null
    const shown = pageSessionHistoryMessages(messages, typeof page === 'number' ? page : 1)
    return { ...shown, messages: shown.messages.map(trimMessagePayload) }
  })
  handle('session:get-tool-calls', async () => {
    const agent = manager.getActiveVellManager()
    const sessionPath = agent && manager.sessionPathFor(agent)
    const messages = sessionPath && (await readHistoryMessages(sessionPath))
    return messages ? toolCallsOf(messages) : []
  })
  handle('session:export-markdown', async () => {
    const agent = runningAgent()
    const sessionPath = agent && manager.sessionPathFor(agent)
    if (!sessionPath) return { ok: false, error: t('chat.history.exportUnavailable') }
    // Another workspace may be in front by the time the agent has answered.
    const projectPath = manager.getActiveWorkspace()?.path ?? null
    const state = await agent
      .sendCommand<AgentSessionState>({ type: 'get_state' })
      .catch(() => null)
    return exportHistory(sessionPath, state?.data, projectPath)
  })

  handle('session:set-name', (name) => {
    check(isString(name), 'name must be a string')
    return getActiveVell().sendCommand({ type: 'set_session_name', name })
  })
  handle('session:export-html', (outputPath) =>
    getActiveVell().sendCommand({
      type: 'export_html',
      ...(isString(outputPath) && { outputPath }),
    }),
  )
  handle('session:compact', (customInstructions) =>
    getActiveVell().sendCommand({
      type: 'compact',
      ...(isString(customInstructions) && customInstructions && { customInstructions }),
    }),
  )
}
