import { globalShortcut } from 'electron'
import type { Broadcast } from '../../shared/bridge/contract'
import { killRemainingTrees } from '../agent/process/process-tree'
import { agentResourcesDirs } from '../agent/resources'
import { cleanupVellChildTempDir } from '../agent/run/child-temp'
import type { VellRpcManager } from '../agent/run/process-manager'
import { appLog } from '../base/app-log'
import { broadcast } from '../base/handle'
import { endsWithApp } from '../base/lifetime'
import { activityStatsStore } from '../sessions/activity/activity-stats'
import { ArchivedSessionsManager } from '../sessions/archived-sessions'
import { NotesManager } from '../sessions/notes/notes'
import { SessionTagManager } from '../sessions/tags/session-tags'
import { TeamPackageService } from '../teams/package/team-package'
import { TeamRuntime } from '../teams/run/team-runtime'
import { WorkspaceTerminals } from '../terminal/workspace-terminals'
import { GlobalDictationShortcut } from '../voice/global-shortcut'
import { RunOwners } from '../workflows/run-owners'
import { SessionTabs } from '../workspaces/runtimes/session-tabs'
import { WorkspaceManager } from '../workspaces/workspace-manager'

/** How long agents may take to end by themselves before the application ends them. */
const AGENT_EXIT_MS = 1500

/** Made once, and handed to every handler group. */
export interface Services {
  workspaceManager: WorkspaceManager
  sessionTabs: SessionTabs
  broadcast: Broadcast
  /** The agent in front of the user; fails when there is none. */
  getActiveVell(): VellRpcManager
  /** Files that the user picked to attach, wherever they lie. */
  approvedAttachmentPaths: Set<string>
  tagManager: SessionTagManager
  archivedSessions: ArchivedSessionsManager
  notesManager: NotesManager
  globalDictationShortcut: GlobalDictationShortcut
  terminals: WorkspaceTerminals
  teamPackage: TeamPackageService
  teamRuntime: TeamRuntime
  runOwners: RunOwners
}

export function createServices(): Services {
  const tagManager = new SessionTagManager()
  const archivedSessions = new ArchivedSessionsManager()

  const globalDictationShortcut = new GlobalDictationShortcut(
    globalShortcut,
    () => broadcast('event:voice-shortcut', null),
    (key) =>
      appLog.warn(
        'voice',
        `Could not register the system-wide dictation shortcut ${key}; another app may use it`,
      ),
  )
  endsWithApp('system-wide shortcuts', () => globalShortcut.unregisterAll())

  // What the agents write and leave behind is seen to once they are gone.
  endsWithApp('temporary files of agents', () => cleanupVellChildTempDir())
  endsWithApp('activity statistics', () => activityStatsStore.flush())

  const workspaceManager = new WorkspaceManager()
  endsWithApp('list of workspaces', () => workspaceManager.saved())
  endsWithApp('agents', async () => {
    workspaceManager.stopAll()
    await killRemainingTrees(AGENT_EXIT_MS)
  })

  const teamPackage = new TeamPackageService({
    resourcesDirs: agentResourcesDirs,
    publish: (status) => broadcast('event:team-package', status),
  })
  const teamRuntime = new TeamRuntime({ workspaceManager, broadcast, teamPackage })
  endsWithApp('teams', () => teamRuntime.stopAll())

  return {
    workspaceManager,
    sessionTabs: new SessionTabs(workspaceManager, {
      captureBeforeDelete: (sessionPath) => activityStatsStore.captureBeforeDelete(sessionPath),
      async forget(sessionId) {
        await archivedSessions.unarchive(sessionId)
        await tagManager.forget(sessionId)
      },
    }),
    broadcast,
    getActiveVell: () => workspaceManager.requireActiveVellManager(),
    approvedAttachmentPaths: new Set(),
    tagManager,
    archivedSessions,
    notesManager: new NotesManager(),
    globalDictationShortcut,
    terminals: new WorkspaceTerminals(),
    teamPackage,
    teamRuntime,
    runOwners: new RunOwners(workspaceManager),
  }
}
