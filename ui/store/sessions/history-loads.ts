let latest = 0
let loadingRuntime: string | null = null

/** Only the latest history load may write the transcript. */
export function beginHistoryLoad(runtimeId: string | null): {
  isLatest: () => boolean
  end: () => void
} {
  const mine = ++latest
  loadingRuntime = runtimeId
  const isLatest = () => mine === latest
  return {
    isLatest,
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
