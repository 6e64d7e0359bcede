import { globalShortcut } from 'electron'
import type { Broadcast } from '../../shared/bridge/contract'
import type { VellRpcManager } from '../agent/process-manager'
import { appLog } from '../base/app-log'
import { broadcast } from '../base/handle'
import { ArchivedSessionsManager } from '../sessions/archived-sessions'
import { NotesManager } from '../sessions/notes/notes'
import { SessionTagManager } from '../sessions/tags/session-tags'
import { WorkspaceTerminals } from '../terminal/workspace-terminals'
import { GlobalDictationShortcut } from '../voice/global-shortcut'
import type { WorkspaceManager } from '../workspaces/workspace-manager'

/** The services that answer the page, made once and handed to every handler group. */
export interface IpcContext {
  workspaceManager: WorkspaceManager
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
}

export function createIpcContext(workspaceManager: WorkspaceManager): IpcContext {
  return {
    workspaceManager,
    broadcast,
    getActiveVell: () => workspaceManager.requireActiveVellManager(),
    approvedAttachmentPaths: new Set(),
    tagManager: new SessionTagManager(),
    archivedSessions: new ArchivedSessionsManager(),
    notesManager: new NotesManager(),
    terminals: new WorkspaceTerminals(),
    globalDictationShortcut: new GlobalDictationShortcut(
      globalShortcut,
      () => broadcast('event:voice-shortcut', null),
      (key) =>
        appLog.warn(
          'voice',
          `Could not register the system-wide dictation shortcut ${key}; another app may use it`,
        ),
    ),
  }
}
