import './turn-activity-line.css'
import { LoaderCircle, Square, TriangleAlert } from 'lucide-react'
import { useNow } from '../../../controls/ticks'
import { useTranslation } from '../../../i18n'
import { hasRunningToolCall } from '../../../model/messages/running-tool-calls'
import { useAppStore } from '../../../store'
import { joinedTurnStart, turnActivityTimes } from '../../../store/chat/turn-activity'
import { formatSubagentDuration, wholeSeconds } from '../../subagents/format'
import { turnActivity } from './turn-activity'

const TICK_MS = 1000

/** How long the turn has been running, or that its agent has gone silent. */
export function TurnActivityLine({ onStop }: { onStop: () => void }) {
  const isStreaming = useAppStore((state) => state.isStreaming)
  return isStreaming && <RunningTurn onStop={onStop} />
}

function RunningTurn({ onStop }: { onStop: () => void }) {
  const { t } = useTranslation()
  const isBusy = useAppStore(
    ({ streamingToolCalls, messages, extensionUiRequest }) =>
      extensionUiRequest !== null ||
      [...streamingToolCalls.values()].some(({ isExecuting }) => isExecuting) ||
      hasRunningToolCall(messages.findLast(({ role }) => role === 'assistant')),
  )
  const joinedStart = useAppStore(joinedTurnStart)
  const now = useNow(TICK_MS)

  const times = turnActivityTimes()
  const { elapsed, silent, isStalled } = turnActivity(
    now,
    { ...times, startedAt: joinedStart ?? times.startedAt },
    isBusy,
  )
  if (isStalled) {
    const text = t('chat.activity.stalled', {
      silent: formatSubagentDuration(wholeSeconds(silent)),
    })
    return (
      <div className="turn-activity turn-activity-stalled">
        <TriangleAlert />
        <span role="status" className="truncate" title={text}>
          {text}
        </span>
        <button type="button" onClick={onStop}>
          <Square />
          {t('chat.activity.stop')}
        </button>
      </div>
    )
  }
  const time = formatSubagentDuration(wholeSeconds(elapsed))
  return (
    // Not read out: it changes every second.
    <div role="status" aria-live="off" className="turn-activity">
      <LoaderCircle className="spinning" />
      <span>
        {time ? t('chat.activity.workingFor', { elapsed: time }) : t('chat.activity.working')}
      </span>
    </div>
  )
}
