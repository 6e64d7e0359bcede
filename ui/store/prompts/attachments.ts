import type { ComposerAttachment } from '../../../shared/types/files'
import { EMPTY_COMPOSER_DRAFT } from '../../model/prompts/compose-prompt'
import { type AttachmentSource, readAttachmentBatch } from '../../model/prompts/read-batch'
import type { Slice } from '../store'
import { composerWorkspaceId } from './composer'

/** What is attached to the prompt being written is part of its workspace's draft. */
export interface AttachmentsSlice {
  /** How many batches of files are still being read. Sending is blocked until it is 0. */
  attachmentReads: number
  attachmentError: { workspaceId: string; message: string } | null
  attachFiles: (sources: AttachmentSource[]) => Promise<void>
  addAttachments: (workspaceId: string, attachments: ComposerAttachment[]) => void
  removeAttachment: (workspaceId: string, path: string) => void
  /** Keeps the typed text beside the attachments. */
  saveComposerText: (workspaceId: string, text: string) => void
  setAttachmentError: (message: string | null) => void
}

export const createAttachmentsSlice: Slice<AttachmentsSlice> = (set, get) => {
  const draftOf = (workspaceId: string) => get().composerDrafts[workspaceId] ?? EMPTY_COMPOSER_DRAFT

  return {
    attachmentReads: 0,
    attachmentError: null,
    attachFiles: async (sources) => {
      const workspaceId = composerWorkspaceId(get())
      const isCurrent = () => composerWorkspaceId(get()) === workspaceId
      set(({ attachmentReads }) => ({
        attachmentReads: attachmentReads + 1,
        attachmentError: null,
      }))
      try {
        const batch = await readAttachmentBatch(sources, isCurrent)
        if (!batch) return
        get().addAttachments(workspaceId, batch.attachments)
        if (batch.errors.length > 0) get().setAttachmentError(batch.errors.join('\n'))
        get().requestComposerFocus()
      } finally {
        set(({ attachmentReads }) => ({ attachmentReads: attachmentReads - 1 }))
      }
    },
    addAttachments: (workspaceId, attachments) => {
      const { text, attachments: present } = draftOf(workspaceId)
      const byPath = new Map(present.map((attachment) => [attachment.path, attachment]))
      for (const attachment of attachments) {
        if (!byPath.has(attachment.path)) byPath.set(attachment.path, attachment)
      }
      get().saveComposerDraft(workspaceId, { text, attachments: [...byPath.values()] })
    },
    removeAttachment: (workspaceId, path) => {
      const { text, attachments } = draftOf(workspaceId)
      const rest = attachments.filter((attachment) => attachment.path !== path)
      get().saveComposerDraft(workspaceId, { text, attachments: rest })
    },
    saveComposerText: (workspaceId, text) => {
      const { attachments } = draftOf(workspaceId)
      get().saveComposerDraft(workspaceId, { text, attachments })
    },
    setAttachmentError: (message) =>
      set((state) => ({
        attachmentError:
          message === null ? null : { workspaceId: composerWorkspaceId(state), message },
      })),
  }
}
