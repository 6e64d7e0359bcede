import { useEffect } from 'react'
import { useAppStore } from '../../store'
import type { AppStore } from '../../store/store'

/** Answers the key for commit and push, which asks one thing or the other, as soon as it can. */
export function useShortcutRequest(
  request: NonNullable<AppStore['diffShortcutRequest']>,
  isAnswering: boolean,
  answer: () => void,
): void {
  const isRequested = useAppStore((state) => state.diffShortcutRequest === request)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once a request
  useEffect(() => {
    if (!isAnswering || !isRequested) return
    useAppStore.getState().setDiffShortcutRequest(null)
    answer()
  }, [isAnswering, isRequested])
}
