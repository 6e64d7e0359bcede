import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { EMPTY_COMPOSER_DRAFT } from '../../../model/prompts/compose-prompt'
import { useAppStore } from '../../../store'
import { composerWorkspaceId, joinDrafts } from '../../../store/prompts/composer'
import { isOnFirstLine, isOnFirstRow, isOnLastLine, showText, typeText } from './edit-field'
import { type Recall, recallNewer, recallOlder } from './recall'

/**
 * The text lives in the field alone. Here it follows its workspace, and earlier prompts come and go
 * over it.
 */
export function useDraft(field: RefObject<HTMLTextAreaElement | null>, closePopups: () => void) {
  const workspaceId = useAppStore(composerWorkspaceId)
  const returned = useAppStore((state) => state.returnedDrafts[workspaceId])
  const recall = useRef<Recall | null>(null)

  const endRecall = () => {
    recall.current = null
  }
  const draftText = () => recall.current?.draft ?? field.current?.value ?? ''

  function show(text: string) {
    if (field.current) showText(field.current, text)
    closePopups()
  }

  // Before anything is painted, so that no other workspace's text is seen.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only with the workspace
  useLayoutEffect(() => {
    const { composerDrafts, saveComposerText, attachmentError, setAttachmentError } =
      useAppStore.getState()
    // What was typed before a workspace was there, as at every start, is meant for the first one.
    if (workspaceId) moveDraft('', workspaceId)
    endRecall()
    show(composerDrafts[workspaceId]?.text ?? '')
    if (attachmentError && attachmentError.workspaceId !== workspaceId) setAttachmentError(null)
    const text = field.current
    return () => {
      saveComposerText(workspaceId, recall.current?.draft ?? text?.value ?? '')
    }
  }, [workspaceId])

  // biome-ignore lint/correctness/useExhaustiveDependencies: only when a prompt comes back
  useEffect(() => {
    const { takeReturnedDraft, addAttachments } = useAppStore.getState()
    const draft = returned && takeReturnedDraft(workspaceId)
    if (!draft) return
    const { text, attachments } = joinDrafts(draft, { text: draftText(), attachments: [] })
    endRecall()
    show(text)
    addAttachments(workspaceId, attachments)
  }, [returned, workspaceId])

  /** True when the key moved through the earlier prompts. */
  function recallWithKey(key: string): boolean {
    const text = field.current
    if (!text || text.selectionStart !== text.selectionEnd) return false
    const history = useAppStore.getState().promptHistory
    let next: Recall | null
    // From one earlier prompt to the next it is a single key, however long they are.
    const isAtTop = recall.current ? isOnFirstLine : isOnFirstRow
    if (key === 'ArrowUp' && history.length > 0 && isAtTop(text)) {
      next = recallOlder(recall.current, history, text.value)
    } else if (key === 'ArrowDown' && isOnLastLine(text) && recall.current) {
      next = recallNewer(recall.current, history)
    } else {
      return false
    }
    const shown = next ? history[next.index]! : recall.current!.draft
    // As typed, so that undo takes it back; the input event ends the recall before.
    typeText(text, shown, 0, text.value.length)
    closePopups()
    recall.current = next
    return true
  }

  return { draftText, endRecall, recallWithKey }
}

/** From a workspace that the message box has left. */
export function moveDraft(from: string, to: string): void {
  const { composerDrafts, saveComposerDraft, returnToComposer } = useAppStore.getState()
  const draft = composerDrafts[from]
  if (!draft) return
  saveComposerDraft(from, EMPTY_COMPOSER_DRAFT)
  returnToComposer(to, draft)
}
