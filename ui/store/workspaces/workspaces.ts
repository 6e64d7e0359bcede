import type { LinkedTaskOptions } from '../../../shared/types/git'
import type { Workspace } from '../../../shared/types/workspace'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { EMPTY_COMPOSER_DRAFT } from '../../model/prompts/compose-prompt'
import { workspaceOn } from '../../model/workspaces/workspace-on'
import { addFailure, addNotice } from '../chat/messages'
import { withoutWorkspaceQueue } from '../prompts/queued'
import { runtimesOfWorkspace } from '../sessions/at-work'
import { isWorkspaceShown, provideWorkspace } from '../sessions/provide-workspace'
import type { Slice } from '../store'
import { type ActivationOptions, adoptMainSideActivation, showWorkspace } from './activation'
import {
  moveProjectTab,
  projectTabs,
  readProjectTabOrder,
  rememberProjectTabOrder,
  type TabPlacement,
} from './project-tabs'
import { confirmRemoval } from './removal'
import { warnAboutWorkspaceRules } from './rules'

/** What the dialog of linked tasks shows, and which set there. */
export type LinkedTaskDialog =
  { view: 'start'; setId?: string } | { view: 'edit'; setId: string | null }

export interface WorkspacesSlice {
  workspaces: Workspace[]
  activeWorkspace: Workspace | null
  /** The one that main was asked to show next. */
  awaitedWorkspaceId: string | null
  /** Workspace ids in the order the user gave their tabs. */
  projectTabOrder: string[]
  linkedTaskDialog: LinkedTaskDialog | null
  setLinkedTaskDialog: (dialog: LinkedTaskDialog | null) => void
  loadWorkspaces: () => Promise<void>
  /** Undefined when it failed, which the chat then tells. */
  createWorkspace: (name: string, path: string) => Promise<Workspace | undefined>
  createWorktreeTab: () => Promise<void>
  /** True once the tab exists; a failure reaches the caller. */
  createLinkedTaskTab: (options: LinkedTaskOptions) => Promise<boolean>
  addRepoToLinkedTask: () => Promise<void>
  /** True when the folder is the active workspace. */
  openFolderAsWorkspace: (folder: string) => Promise<boolean>
  /** True when the workspace is active afterwards. */
  activateWorkspace: (workspaceId: string, options?: ActivationOptions) => Promise<boolean>
  removeWorkspace: (workspaceId: string) => Promise<void>
  renameWorkspace: (workspaceId: string, name: string) => Promise<void>
  changeWorkspaceFolder: (workspaceId: string, folder: string) => Promise<void>
  reorderProjectTab: (sourceId: string, targetId: string, placement: TabPlacement) => void
  maybeWarnWorkspacePermissionRules: () => Promise<void>
}

let pendingTab: Promise<void> | null = null

export const createWorkspacesSlice: Slice<WorkspacesSlice> = (set, get) => {
  /** Making the tab takes a while, in which the user may have begun to edit. */
  const showNewTab = async (workspaceId: string, skipDirtyConfirm: boolean) => {
    await get().loadWorkspaces()
    const isShown = await get().activateWorkspace(workspaceId, { skipDirtyConfirm })
    if (isShown) set({ currentView: 'chat' })
    return isShown
  }

  const createWorktreeTab = async () => {
    const wasDirty = get().editorDirty
    if (!(await get().confirmDiscardEditorChanges())) return
    try {
      const workspace = await window.vellDesktop.workspace.createTab()
      const isShown = await showNewTab(workspace.id, wasDirty)
      if (isShown && workspace.kind === 'worktree' && workspace.sourceWasDirty) {
        addNotice(get, t('store.messages.tabFromLastCommit'))
      }
    } catch (error) {
      const detail = formatIpcError(error)
      addNotice(
        get,
        /not a git repository/i.test(detail)
          ? t('store.messages.notGitRepository')
          : t('store.messages.newIsolatedTabError', { detail }),
      )
    }
  }

  return {
    workspaces: [],
    activeWorkspace: null,
    awaitedWorkspaceId: null,
    projectTabOrder: readProjectTabOrder(),
    linkedTaskDialog: null,
    setLinkedTaskDialog: (linkedTaskDialog) => set({ linkedTaskDialog }),
    loadWorkspaces: async () => {
      try {
        const { list, getActive } = window.vellDesktop.workspace
        const [workspaces, activeWorkspace] = await Promise.all([list(), getActive()])
        set({ workspaces, activeWorkspace })
      } catch {
        // The workspaces known before stay shown.
      }
    },
    createWorkspace: async (name, path) => {
      try {
        const existing = workspaceOn(get(), path)
        if (existing) {
          await get().activateWorkspace(existing.id)
          return existing
        }
        const workspace = await window.vellDesktop.workspace.create(name, path)
        const previousId = get().activeWorkspace?.id ?? null
        await get().loadWorkspaces()
        await adoptMainSideActivation(set, get, previousId)
        return workspace
      } catch (error) {
        addFailure(get, t('store.messages.createWorkspaceError', { detail: formatIpcError(error) }))
        return undefined
      }
    },
    createWorktreeTab: () => {
      // A double click is meant to make one tab.
      pendingTab ??= createWorktreeTab().finally(() => {
        pendingTab = null
      })
      return pendingTab
    },
    createLinkedTaskTab: async (options) => {
      const wasDirty = get().editorDirty
      if (!(await get().confirmDiscardEditorChanges())) return false
      const workspace = await window.vellDesktop.linkedTask.create(options)
      await showNewTab(workspace.id, wasDirty)
      return true
    },
    addRepoToLinkedTask: async () => {
      const { activeWorkspace } = get()
      if (activeWorkspace?.kind !== 'repoSet') return
      try {
        const title = t('repoSets.edit.pickFolderTitle')
        const folder = await window.vellDesktop.system.openDialog({ title })
        if (!folder) return
        await window.vellDesktop.linkedTask.addRepo(activeWorkspace.id, folder)
        await get().loadWorkspaces()
      } catch (error) {
        addFailure(get, t('store.messages.addRepositoryError', { detail: formatIpcError(error) }))
      }
    },
    openFolderAsWorkspace: async (folder) => {
      if (!folder) return false
      try {
        const { exists, isDirectory } = await window.vellDesktop.system.pathKind(folder)
        if (!exists || !isDirectory) {
          addFailure(get, t('store.messages.notAFolder', { path: folder }))
          get().setCurrentView('chat')
          return false
        }
        const { vellStatus, startVell } = get()
        if (isWorkspaceShown(get(), folder)) {
          get().setCurrentView('chat')
          if (vellStatus !== 'running') await startVell()
          return true
        }
        const workspace = await provideWorkspace(get, folder)
        if (!workspace) return false
        return await get().activateWorkspace(workspace.id, { inChat: true })
      } catch (error) {
        addFailure(get, t('store.messages.openFolderError', { detail: formatIpcError(error) }))
        return false
      }
    },
    activateWorkspace: (workspaceId, options) => showWorkspace(set, get, workspaceId, options),
    removeWorkspace: async (workspaceId) => {
      const { workspaces, activeWorkspace, requestConfirm, confirmDiscardEditorChanges } = get()
      const workspace = workspaces.find(({ id }) => id === workspaceId)
      const endedRuntimes = runtimesOfWorkspace(get(), workspaceId)
      const question = { ...confirmRemoval(workspaceId, workspace), endedRuntimes }
      if (!(await requestConfirm(question))) return
      const isActive = activeWorkspace?.id === workspaceId
      if (isActive && !(await confirmDiscardEditorChanges())) return
      try {
        const { preservedWorktreePaths } = await window.vellDesktop.workspace.remove(workspaceId)
        // The user may have gone elsewhere while its agents ended.
        const previousId = get().activeWorkspace?.id ?? null
        void get().followRemovedWorkspace(workspaceId)
        await get().loadWorkspaces()
        get().saveComposerDraft(workspaceId, EMPTY_COMPOSER_DRAFT)
        set(({ sessionRuntimes, sendQueues }) => ({
          sessionRuntimes: Object.fromEntries(
            Object.entries(sessionRuntimes).filter(
              ([, runtime]) => runtime.workspaceId !== workspaceId,
            ),
          ),
          sendQueues: withoutWorkspaceQueue(sendQueues, workspaceId),
        }))
        await adoptMainSideActivation(set, get, previousId)
        if (preservedWorktreePaths?.length) {
          const path = preservedWorktreePaths.join(', ')
          addNotice(get, t('store.messages.tabClosedWorktreePreserved', { path }))
        }
      } catch (error) {
        addFailure(get, t('store.messages.removeWorkspaceError', { detail: formatIpcError(error) }))
      }
    },
    renameWorkspace: async (workspaceId, name) => {
      try {
        await window.vellDesktop.workspace.rename(workspaceId, name)
        await get().loadWorkspaces()
        await get().refreshSessionList()
      } catch {
        // The workspace keeps the name it had.
      }
    },
    changeWorkspaceFolder: async (workspaceId, folder) => {
      const { activeWorkspace, confirmSessionChange, confirmDiscardEditorChanges } = get()
      // Of two projects on one folder, each would keep the other from opening its sessions.
      const owner = workspaceOn(get(), folder)
      if (owner && owner.id !== workspaceId) {
        await get().activateWorkspace(owner.id)
        return
      }
      const isActive = activeWorkspace?.id === workspaceId
      if (isActive && !(await confirmSessionChange('changeFolder'))) return
      if (isActive && !(await confirmDiscardEditorChanges())) return
      // An agent's folder is fixed when it starts.
      const needsRestart = isActive && get().vellStatus === 'running'
      try {
        const linked = await window.vellDesktop.workspace.changePath(workspaceId, folder)
        if (linked) {
          if (!isActive || get().activeWorkspace?.id === workspaceId) {
            await get().activateWorkspace(linked.id)
          }
          return
        }
        await get().loadWorkspaces()
        // The conversations of a project that was moved go with it.
        void get().refreshSessionList()
        // The user may have gone elsewhere meanwhile.
        if (!isActive || get().activeWorkspace?.id !== workspaceId) return
        set({ previewTarget: null, editorDirty: false })
        if (needsRestart) await get().restartVell()
      } catch (error) {
        addFailure(get, t('store.messages.changeFolderError', { detail: formatIpcError(error) }))
      }
    },
    reorderProjectTab: (sourceId, targetId, placement) => {
      const { workspaces, projectTabOrder } = get()
      const shown = projectTabs(workspaces, projectTabOrder).map(({ id }) => id)
      const order = moveProjectTab(shown, sourceId, targetId, placement)
      if (order.every((id, place) => id === shown[place])) return
      set({ projectTabOrder: order })
      rememberProjectTabOrder(order)
    },
    maybeWarnWorkspacePermissionRules: () => warnAboutWorkspaceRules(get),
  }
}
