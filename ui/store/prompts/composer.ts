import type { ComposerAttachment } from '../../../shared/types/files'
import { type ComposerDraft, EMPTY_COMPOSER_DRAFT } from '../../model/prompts/compose-prompt'
import type { AppStore, Slice } from '../store'

export interface PendingInsert {
  text: string
  nonce: number
  /** Replace the composer's text instead of inserting at the caret. */
  replace: boolean
}

interface ComposerAssignee {
  owner: string
  roleName: string
}

export interface ComposerSlice {
  /** What was left unsent, by workspace id ("" without a workspace). */
  composerDrafts: Record<string, ComposerDraft>
  /**
   * Prompts that could not be sent, on their way back into the composer that shows their workspace.
   * It takes them with `takeReturnedDraft` and puts them before what it holds.
   */
  returnedDrafts: Record<string, ComposerDraft>
  pendingInsert: PendingInsert | null
  composerAssignee: ComposerAssignee | null
  composerFocusRequested: boolean
  modelPickerOpen: boolean
  notePickerOpen: boolean
  saveComposerDraft: (workspaceId: string, draft: ComposerDraft) => void
  /** Gives a prompt that was not sent back to the workspace it was written in. */
  returnToComposer: (workspaceId: string, draft: ComposerDraft) => void
  takeReturnedDraft: (workspaceId: string) => ComposerDraft | null
  insertPrompt: (text: string, replace?: boolean) => void
  clearPendingInsert: () => void
  setComposerAssignee: (assignee: ComposerAssignee | null) => void
  setNotePickerOpen: (open: boolean) => void
  setModelPickerOpen: (open: boolean) => void
  requestModelSelectorOpen: () => void
  requestComposerFocus: () => void
  /** Called once the composer has the focus, or the user has focused something else. */
  clearComposerFocusRequest: () => void
}

/** The chat and its queue belong to a workspace, or to none (""). */
export const shownWorkspaceId = ({ activeWorkspace }: AppStore): string => activeWorkspace?.id ?? ''

/** During a switch of workspace, typed text already belongs to the workspace being opened. */
export const composerWorkspaceId = (state: AppStore): string =>
  state.awaitedWorkspaceId ?? shownWorkspaceId(state)

export const createComposerSlice: Slice<ComposerSlice> = (set, get) => ({
  composerDrafts: {},
  returnedDrafts: {},
  pendingInsert: null,
  composerAssignee: null,
  composerFocusRequested: false,
  modelPickerOpen: false,
  notePickerOpen: false,
  saveComposerDraft: (workspaceId, draft) =>
    set((state) => ({
      composerDrafts: withDraft(
        state.composerDrafts,
        workspaceId,
        workspaceExists(state, workspaceId) ? draft : EMPTY_COMPOSER_DRAFT,
      ),
    })),
  returnToComposer: (workspaceId, draft) => {
    const { composerDrafts, returnedDrafts, saveComposerDraft } = get()
    if (workspaceId !== composerWorkspaceId(get())) {
      saveComposerDraft(workspaceId, joinDrafts(draft, composerDrafts[workspaceId]))
      return
    }
    set({
      returnedDrafts: {
        ...returnedDrafts,
        [workspaceId]: joinDrafts(returnedDrafts[workspaceId], draft),
      },
    })
  },
  takeReturnedDraft: (workspaceId) => {
    const draft = get().returnedDrafts[workspaceId]
    set(({ returnedDrafts }) => ({
      returnedDrafts: withDraft(returnedDrafts, workspaceId, EMPTY_COMPOSER_DRAFT),
    }))
    return draft ?? null
  },
  insertPrompt: (text, replace = false) =>
    set(({ currentView }) => ({
      currentView: currentView === 'home' ? 'home' : 'chat',
      workflowPanelOpen: false,
      notePickerOpen: false,
      pendingInsert: { text, nonce: Date.now(), replace },
    })),
  clearPendingInsert: () => set({ pendingInsert: null }),
  setComposerAssignee: (composerAssignee) => set({ composerAssignee }),
  setNotePickerOpen: (notePickerOpen) => set({ notePickerOpen }),
  setModelPickerOpen: (modelPickerOpen) => set({ modelPickerOpen }),
  requestModelSelectorOpen: () => set({ modelPickerOpen: true }),
  requestComposerFocus: () => set({ composerFocusRequested: true }),
  clearComposerFocusRequest: () => set({ composerFocusRequested: false }),
})

function workspaceExists({ workspaces }: AppStore, workspaceId: string): boolean {
  return workspaceId === '' || workspaces.some(({ id }) => id === workspaceId)
}

/** A draft without any content leaves no entry. */
function withDraft(
  drafts: Record<string, ComposerDraft>,
  workspaceId: string,
  draft: ComposerDraft,
): Record<string, ComposerDraft> {
  if (draft.text !== '' || draft.attachments.length > 0) return { ...drafts, [workspaceId]: draft }
  if (!(workspaceId in drafts)) return drafts
  const { [workspaceId]: _dropped, ...rest } = drafts
  return rest
}

export function joinDrafts(...drafts: (ComposerDraft | undefined)[]): ComposerDraft {
  const present = drafts.filter((draft) => draft !== undefined)
  const texts = present.map(({ text }) => text).filter((text) => text.trim() !== '')
  const byPath = new Map<string, ComposerAttachment>()
  for (const attachment of present.flatMap(({ attachments }) => attachments)) {
    byPath.set(attachment.path, attachment)
  }
  return { text: texts.join('\n\n'), attachments: [...byPath.values()] }
}
