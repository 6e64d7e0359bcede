import {
  Activity,
  CircleCheck,
  Clock,
  LoaderCircle,
  MessageSquare,
  RefreshCw,
  Wrench,
} from 'lucide-react'
import { memo } from 'react'
import type { TimelineEvent } from '../../model/timeline/entries'
import { formatDuration } from './durations'

const ICONS = {
  assistant_message: MessageSquare,
  tool_start: Wrench,
  tool_end: Wrench,
  compaction: RefreshCw,
  retry: RefreshCw,
}

function getEventIcon({ type, status }: TimelineEvent) {
  if (type === 'system') return status === 'success' ? CircleCheck : Activity
  return ICONS[type]
}

function getEventColor({ type, status }: TimelineEvent): string {
  if (status !== 'success') return status
  if (type === 'assistant_message') return 'success'
  return type === 'system' ? 'neutral' : 'warning'
}

export const TimelineEntry = memo(function TimelineEntry({
  event,
  clock,
}: {
  event: TimelineEvent
  clock: Intl.DateTimeFormat
}) {
  const { status, title, detail, timestamp, duration } = event
  const Icon = getEventIcon(event)
  return (
    <li className="timeline-entry">
      <span className={`timeline-badge timeline-${getEventColor(event)}`}>
        <Icon />
      </span>
      <div>
        <p className="timeline-title">
          {title}
          {status === 'running' && <LoaderCircle className="spinning" />}
        </p>
        {detail && <p className="muted small mono timeline-detail">{detail}</p>}
        <p className="muted small timeline-time">
          <Clock />
          {clock.format(timestamp)}
          {duration !== undefined && ` · ${formatDuration(duration)}`}
        </p>
      </div>
    </li>
  )
})
