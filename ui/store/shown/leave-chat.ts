import { closeAllRunning } from '../../model/timeline/entries'
import type { AppStore, SetStore } from '../store'
import { chatMemory, forgetChat } from './chat-memory'
import { idleTurnState } from './live-turn'

/**
 * The only way out of a chat: nothing of its session stays. The agent and its runtime do, since
 * main's records may have named the next ones by then; `next` says what is known of that session.
 */
export function leaveChat(
  set: SetStore,
  next: Pick<AppStore, 'sessionLoading'> & Partial<AppStore>,
): void {
  const { giveBackUnread } = chatMemory()
  forgetChat()
  set(({ timelineEvents }) => ({
    ...idleTurnState(),
    timelineEvents: closeAllRunning(timelineEvents, 'success'),
    messages: [],
    promptHistory: [],
    chatHint: null,
    sessionState: null,
    sessionStats: null,
    awaitedSessionFile: null,
    // Main keeps what the agent that is left asks and says, and shows it again on return.
    extensionUiRequest: null,
    extensionStatuses: {},
    subagentTasks: [],
    subagentEventsSupported: false,
    selectedSubagentTaskId: null,
    teamTranscriptSelection: null,
    composerAssignee: null,
    ...next,
  }))
  giveBackUnread?.()
}
