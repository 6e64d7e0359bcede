import { useEffect, useMemo, useState } from 'react'
import { parseAgentMessage } from '../../model/messages/agent-message'
import type { ChatMessage } from '../../model/messages/types'
import { useAppStore } from '../../store'

/**
 * The messages of the shown session as far as its tool calls go: the chat holds only the latest, so
 * the older ones are asked for.
 */
export function useSessionToolCalls(isWanted: boolean): ChatMessage[] {
  const messages = useAppStore((state) => state.messages)
  const runtimeId = useAppStore((state) => state.activeSessionRuntimeId)
  const [older, setOlder] = useState<{ runtimeId: string | null; messages: ChatMessage[] }>()
  // Another one means that the chat has been read anew, perhaps without what it held before.
  const firstId = messages[0]?.id

  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (!isWanted) return
    let isCurrent = true
    window.vellDesktop.session.getToolCalls().then(
      (calls) => {
        const parsed = calls.map(parseAgentMessage).filter((message) => message !== null)
        if (isCurrent) setOlder({ runtimeId, messages: parsed })
      },
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [isWanted, runtimeId, firstId])

  return useMemo(
    () => (older?.runtimeId === runtimeId ? [...older.messages, ...messages] : messages),
    [older, runtimeId, messages],
  )
}
