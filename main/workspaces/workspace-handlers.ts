import { existsSync } from 'node:fs'
import { t } from '../../shared/i18n'
import type { AppSettings } from '../../shared/types/settings'
import type { CreateTabOptions, Workspace } from '../../shared/types/workspace'
import { isRecord } from '../../shared/values'
import { appLog } from '../base/app-log'
import { check, isOptionalBoolean, isOptionalString, isString } from '../base/arguments'
import { handle } from '../base/handle'
import { isWithinSessionRoots } from '../sessions/session-roots'
import { loadAppSettings } from '../settings/app-settings'
import { stoppedStatus } from './runtimes/agent-handlers'
import {
  applyPermissionModeToStartOptions,
  applyResumePreference,
  applySettings,
  validateStartOptions,
} from './runtimes/start-options'
import type { WorkspaceManager } from './workspace-manager'

interface WorkspaceHandlerDeps {
  workspaceManager: WorkspaceManager
  /** Notes of a workspace that is gone become global ones. */
  reassignNotes?(workspaceId: string): void | Promise<void>
  stopTerminal?(workspaceId: string): void
}

function requireText(value: unknown, name: string): asserts value is string {
  check(isString(value), `${name} must be a string`)
}

function validateWorkspaceTabOptions(value: unknown): CreateTabOptions {
  if (value === undefined || value === null) return {}
  check(isRecord(value), 'Tab options must be an object')
  const labels = {
    name: 'tab name',
    sourceWorkspaceId: 'sourceWorkspaceId',
    forkSessionPath: 'forkSessionPath',
    taskPrompt: 'taskPrompt',
  } as const
  const options: CreateTabOptions = {}
  for (const key of Object.keys(labels) as (keyof typeof labels)[]) {
    const member = value[key]
    check(isOptionalString(member), `${labels[key]} must be a string`)
    if (member !== undefined) options[key] = member
  }
  check(isOptionalBoolean(value.startVell), 'startVell must be a boolean')
  if (value.startVell !== undefined) options.startVell = value.startVell
  return options
}

/** Starts a new tab's agent while the user goes on; a failure shows in the tab's own state. */
export function startNewTabInBackground(
  workspaceManager: WorkspaceManager,
  workspace: Workspace,
  settings: AppSettings,
  forkSessionPath?: string,
): void {
  const base = { cwd: workspace.path, ...(forkSessionPath && { forkSessionPath }) }
  const options = applySettings(base, settings)
  workspaceManager.startVellForWorkspace(workspace.id, options).catch((error: unknown) => {
    appLog.warn('workspaces', 'Background tab Vell start failed', error)
  })
}

export function registerWorkspaceHandlers(deps: WorkspaceHandlerDeps): void {
  const { workspaceManager } = deps

  handle('workspace:list', () => workspaceManager.getWorkspaces())
  handle('workspace:create', (name, path) => {
    requireText(name, 'name')
    requireText(path, 'path')
    return workspaceManager.createWorkspace(name, path)
  })
  handle('workspace:remove', async (workspaceId) => {
    requireText(workspaceId, 'workspaceId')
    const result = await workspaceManager.removeWorkspace(workspaceId)
    await deps.reassignNotes?.(workspaceId)
    return result
  })
  handle('workspace:rename', (workspaceId, name) => {
    requireText(workspaceId, 'workspaceId')
    requireText(name, 'name')
    return workspaceManager.renameWorkspace(workspaceId, name)
  })
  handle('workspace:change-path', async (workspaceId, newPath) => {
    requireText(workspaceId, 'workspaceId')
    requireText(newPath, 'newPath')
    const owner = await workspaceManager.changeWorkspacePath(workspaceId, newPath)
    if (!owner) deps.stopTerminal?.(workspaceId)
    return owner
  })
  handle('workspace:path-exists', () => workspaceManager.activeWorkspacePathExists())
  handle('workspace:set-active', (workspaceId) => {
    requireText(workspaceId, 'workspaceId')
    return workspaceManager.setActiveWorkspace(workspaceId)
  })
  handle('workspace:get-active', () => workspaceManager.getActiveWorkspace())

  handle('workspace:start-vell', async (workspaceId, value) => {
    requireText(workspaceId, 'workspaceId')
    const options = validateStartOptions(value)
    const settings = await loadAppSettings()
    const workspace = workspaceManager.getWorkspace(workspaceId)
    if (!workspace) throw new Error(t('errors.workspace.notFound', { workspaceId }))
    const tab = workspaceManager.getWorkspaceSessionRuntime(workspaceId)
    const base = { cwd: workspace.path, ...options }
    const resumed = applyResumePreference(
      workspaceManager.withSessionEngine(tab?.runtimeId, base),
      settings,
    )
    await workspaceManager.startVellForWorkspace(
      workspaceId,
      applyPermissionModeToStartOptions(resumed, settings),
      options.sessionPath,
    )
    return workspaceManager.getVellManager(workspaceId)?.getStatus() ?? stoppedStatus()
  })
  handle('workspace:stop-vell', (workspaceId) => {
    requireText(workspaceId, 'workspaceId')
    workspaceManager.stopVellForWorkspace(workspaceId)
    return stoppedStatus()
  })
  handle('workspace:create-tab', async (value) => {
    const options = validateWorkspaceTabOptions(value)
    const { forkSessionPath } = options
    if (
      forkSessionPath &&
      !(isWithinSessionRoots(forkSessionPath) && existsSync(forkSessionPath))
    ) {
      throw new Error(t('errors.session.pathMustExist', { field: 'forkSessionPath' }))
    }
    const settings = await loadAppSettings()
    const workspace = await workspaceManager.createWorktreeWorkspace(options)
    if (options.startVell !== false) {
      startNewTabInBackground(workspaceManager, workspace, settings, forkSessionPath)
    }
    return workspace
  })
}
