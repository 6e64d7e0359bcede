import { useEffect, useState } from 'react'
import { inBackground } from '../../../failures'
import { useRereading } from './use-rereading'

/** How often a file that the open preview has loaded was written anew. */
export function usePreviewChanges(): number {
  const { occasion, isReading } = useRereading()
  const [changes, setChanges] = useState(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each occasion may bring a newer file
  useEffect(() => {
    async function look(): Promise<void> {
      isReading.current = true
      try {
        const isOutdated = await window.vellDesktop.system.isPreviewOutdated()
        if (isOutdated) setChanges((count) => count + 1)
      } finally {
        isReading.current = false
      }
    }
    inBackground(look())
  }, [occasion])

  return changes
}
