import { useShallow } from 'zustand/react/shallow'
import { useAppStore } from '../../../store'
import { composerWorkspaceId } from '../../../store/prompts/composer'
import { isForShownSession, type QueuedPrompt } from '../../../store/prompts/queued'
import { SendQueueList } from './send-queue-list'

const NO_QUEUED_PROMPTS: QueuedPrompt[] = []

/** The queue of the shown session; prompts for another one wait until that is shown. */
export function WaitingPrompts({ onEdit }: { onEdit: (prompt: QueuedPrompt) => void }) {
  const workspaceId = useAppStore(composerWorkspaceId)
  const prompts = useAppStore(
    useShallow(
      (state) =>
        state.sendQueues[workspaceId]?.filter((prompt) => isForShownSession(state, prompt)) ??
        NO_QUEUED_PROMPTS,
    ),
  )
  const { sendQueuedPromptNow, removeQueuedPrompt, requestComposerFocus } = useAppStore.getState()
  return (
    <SendQueueList
      prompts={prompts}
      held={prompts.every(({ heldAfter }) => heldAfter !== null)}
      onSendNow={({ id }) => {
        void sendQueuedPromptNow(workspaceId, id)
        requestComposerFocus()
      }}
      onEdit={onEdit}
      onRemove={({ id }) => {
        removeQueuedPrompt(workspaceId, id)
        requestComposerFocus()
      }}
    />
  )
}
