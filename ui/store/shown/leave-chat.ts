import { closeAllRunning } from '../../model/timeline/entries'
import type { AppStore, SetStore } from '../store'
import { chatMemory, forgetChat } from './chat-memory'
import { idleTurnState } from './live-turn'

/**
 * Clears all state of the shown session; every switch goes through here. The agent's status and
 * runtime are kept, since main may already have pushed those of the next session. `next` sets what
 * is known of that session.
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
    // Main keeps the old agent's dialogs and statuses, and replays them when the user returns.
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
