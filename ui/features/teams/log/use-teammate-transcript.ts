import { useState } from 'react'
import { useRepeatedRead } from '../../../controls/use-repeated-read'
import { parseStoredMessage } from '../../../model/messages/failed-answers'
import type { ChatMessage } from '../../../model/messages/types'
import {
  type LiveTeamMessage,
  teammateTurn,
  useTeammateTurn,
} from '../../../store/agent/teammate-turns'
import { useChatVisible } from '../../../store/views/visibility'
import { hasMessage, sameTranscript } from './compare-messages'

const POLL_MS = 1000

export type TeamTranscriptView =
  | { kind: 'loading' }
  | { kind: 'unavailable' }
  | { kind: 'messages'; messages: ChatMessage[]; refreshFailed: boolean }

/** What a teammate's session file holds, and what it is writing that the file doesn't have yet. */
export function useTeammateTranscript({
  runtimeId,
  memberName,
  isWorking,
  isAlive,
  hasSession,
}: {
  runtimeId: string
  memberName: string
  /** Its task is in progress. */
  isWorking: boolean
  /** Its process runs, and will finish what it writes. */
  isAlive: boolean
  hasSession: boolean
}): { view: TeamTranscriptView; live: LiveTeamMessage | null } {
  const isVisible = useChatVisible()
  const { live, finished, ends } = useTeammateTurn(runtimeId, memberName)
  const [view, setView] = useState<TeamTranscriptView>({ kind: 'loading' })

  useRepeatedRead(
    async () => {
      const answer = await window.vellDesktop.teamActive
        .getTranscript(runtimeId, memberName)
        .catch(() => null)
      const messages =
        answer?.kind === 'messages' ? answer.messages.flatMap(parseStoredMessage) : null
      setView((shown) => nextView(shown, messages))
      const { finished } = teammateTurn(runtimeId, memberName)
      const isBehind = finished !== null && !(messages && hasMessage(messages, finished))
      return isWorking || (isAlive && isBehind) ? POLL_MS : null
    },
    hasSession && isVisible,
    `${ends} ${isWorking} ${isAlive}`,
  )

  const isStored =
    finished !== null && view.kind === 'messages' && hasMessage(view.messages, finished)
  // One that ended in the middle of a message leaves it unfinished for good.
  return { view, live: isStored || !(isAlive || finished) ? null : live }
}

/** The same object when nothing is new, so that nothing is drawn. */
export function nextView(
  shown: TeamTranscriptView,
  messages: ChatMessage[] | null,
): TeamTranscriptView {
  if (shown.kind !== 'messages') {
    return messages ? { kind: 'messages', messages, refreshFailed: false } : { kind: 'unavailable' }
  }
  if (!messages) return shown.refreshFailed ? shown : { ...shown, refreshFailed: true }
  const isSame = sameTranscript(shown.messages, messages)
  if (isSame && !shown.refreshFailed) return shown
  // Rows are drawn anew for new objects only.
  const known = new Map(shown.messages.map((message) => [message.id, message]))
  return {
    kind: 'messages',
    messages: messages.map((message) => known.get(message.id) ?? message),
    refreshFailed: false,
  }
}
