let latest = 0
let loadingRuntime: string | null = null
let unreadRuntime: string | null = null

/** Only the latest history load may write the transcript. */
export function beginHistoryLoad(runtimeId: string | null): {
  isLatest: () => boolean
  noteRead: () => void
  end: () => void
} {
  const mine = ++latest
  loadingRuntime = runtimeId
  unreadRuntime = runtimeId
  const isLatest = () => mine === latest
  return {
    isLatest,
    noteRead: () => {
      unreadRuntime = null
    },
    end: () => {
      if (isLatest()) loadingRuntime = null
    },
  }
}

export function forgetHistoryLoad(): void {
  latest++
  loadingRuntime = null
}

export const historyLoadingRuntime = (): string | null => loadingRuntime

/** Its agent has ended before the chat had the whole history. */
export const isHistoryUnread = (runtimeId: string): boolean => unreadRuntime === runtimeId
