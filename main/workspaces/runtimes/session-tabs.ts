import { existsSync } from 'node:fs'
import { t } from '../../../shared/i18n'
import { pathsEqual } from '../../../shared/paths'
import type { LaunchTaskOptions, SessionDeleteResult } from '../../../shared/types/sessions'
import type { SessionRuntimeCloseResult, SessionRuntimeInfo } from '../../../shared/types/workspace'
import { check } from '../../base/arguments'
import { deleteSessionFile } from '../../sessions/delete-session'
import { sessionIdOf } from '../../sessions/session-folders'
import { isWithinSessionRoots } from '../../sessions/session-roots'
import { loadAppSettings } from '../../settings/app-settings'
import type { WorkspaceManager } from '../workspace-manager'
import { applyModelDefaults, applyPermissionModeToStartOptions } from './start-options'

/** What else knows of a session, and must hear when its file goes. */
export interface SessionFollowers {
  /** Its numbers are added to the statistics while it can still be read. */
  captureBeforeDelete?(sessionPath: string): Promise<void>
  forget(sessionId: string): Promise<void>
}

const isLive = ({ status }: SessionRuntimeInfo) => status === 'running' || status === 'starting'

/** Opening, leaving and deleting sessions. */
export class SessionTabs {
  constructor(
    private readonly manager: WorkspaceManager,
    private readonly followers: SessionFollowers,
  ) {}

  createNew(): SessionRuntimeInfo {
    const created = this.manager.createNewSessionRuntime(this.manager.requireActiveWorkspace().id)
    this.startInBackground(created)
    return created
  }

  launchTask({ workspaceId, prompt }: LaunchTaskOptions): SessionRuntimeInfo {
    check(this.manager.getWorkspace(workspaceId), t('errors.workspace.notFoundPlain'))
    const created = this.manager.createNewSessionRuntime(workspaceId)
    void this.manager.runSessionTask(created.runtimeId, prompt, () => this.start(created))
    return created
  }

  activate(sessionPath: string, cwd?: string): SessionRuntimeInfo {
    const isWritten = existsSync(sessionPath)
    // An open tab can be shown before anything was said in it, also when its agent has stopped.
    const isOpen = this.manager.getSessionRuntimeForPath(sessionPath) !== null
    check(
      isWithinSessionRoots(sessionPath) && (isOpen || isWritten),
      t('errors.session.pathMustExist', { field: 'sessionPath' }),
    )
    const workspace = this.manager.requireActiveWorkspace()
    check(!cwd || pathsEqual(cwd, workspace.path), t('errors.session.projectMismatch'))
    const info = this.manager.activateSession(workspace.id, sessionPath)
    if (!isLive(info)) this.startInBackground(info, isWritten ? sessionPath : undefined)
    return info
  }

  /** A tab that was opened and left without a word takes its file with it. */
  async close(runtimeId: string): Promise<SessionRuntimeCloseResult | null> {
    const closed = await this.manager.closeSessionRuntime(runtimeId)
    if (!closed?.sessionPath || !(await this.manager.isDisposableSessionFile(closed))) return closed
    const { ok } = await this.removeFile(closed.sessionPath)
    return { ...closed, deleted: ok }
  }

  async delete(sessionPath: string): Promise<SessionDeleteResult> {
    const open = this.manager.getSessionRuntimeForPath(sessionPath)
    const closed = open && (await this.manager.closeSessionRuntime(open.runtimeId))
    // Until its agent has ended, it could write the file anew.
    if (closed) await this.manager.sessionRuntimeExited(closed.runtimeId)
    const result = await this.removeFile(sessionPath)
    return { ...result, replacementSessionPath: closed?.replacementSessionPath ?? null }
  }

  private async removeFile(sessionPath: string) {
    await this.followers.captureBeforeDelete?.(sessionPath)
    const result = await deleteSessionFile(sessionPath)
    if (result.ok) await this.followers.forget(sessionIdOf(sessionPath))
    return result
  }

  private async start({ runtimeId, workspaceId }: SessionRuntimeInfo, sessionPath?: string) {
    const settings = await loadAppSettings()
    const workspace = this.manager.getWorkspace(workspaceId)
    if (!workspace) return
    const options = { cwd: workspace.path, ...(sessionPath && { sessionPath }) }
    await this.manager.startSessionRuntime(
      runtimeId,
      applyPermissionModeToStartOptions(applyModelDefaults(options, settings), settings),
    )
  }

  /** The runtime's own state tells the page how it went. */
  private startInBackground(info: SessionRuntimeInfo, sessionPath?: string): void {
    this.start(info, sessionPath).catch(() => {})
  }
}
