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

/** True when the runtime's agent exited before its history had loaded completely. */
export function isHistoryUnread(runtimeId: string): boolean {
  const { historyLoad } = chatMemory()
  return historyLoad?.runtimeId === runtimeId && !historyLoad.isRead
}
