import { chatMemory } from './chat-memory'

/** Only the latest history load may write the transcript. */
export function beginHistoryLoad(runtimeId: string | null): {
  isLatest: () => boolean
  noteRead: () => void
  end: () => void
} {
  const load = { runtimeId, isRead: false, isOver: false }
  chatMemory().historyLoad = load
  return {
    isLatest: () => chatMemory().historyLoad === load,
    noteRead: () => {
      load.isRead = true
    },
    end: () => {
      load.isOver = true
    },
  }
}

export function isHistoryLoading(runtimeId: string): boolean {
  const { historyLoad } = chatMemory()
  return historyLoad?.runtimeId === runtimeId && !historyLoad.isOver
}

/** Its agent has ended before the chat had the whole history. */
export function isHistoryUnread(runtimeId: string): boolean {
  const { historyLoad } = chatMemory()
  return historyLoad?.runtimeId === runtimeId && !historyLoad.isRead
}
