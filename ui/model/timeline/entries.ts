import { generateId } from '../../ids'

export interface TimelineEvent {
  id: string
  type: 'system' | 'assistant_message' | 'tool_start' | 'tool_end' | 'compaction' | 'retry'
  kind?: 'agent-run'
  timestamp: number
  title: string
  detail?: string
  status: 'running' | 'success' | 'error'
  metadata?: { toolCallId: string }
  /** In milliseconds, once a running entry is closed. */
  duration?: number
}

export type TimelineEntry = Omit<TimelineEvent, 'id' | 'timestamp'>
type ClosingStatus = Exclude<TimelineEvent['status'], 'running'>

export function timelineEvent(entry: TimelineEntry): TimelineEvent {
  return { id: generateId(), timestamp: Date.now(), ...entry }
}

/** For an agent whose further events don't come here: nothing of it keeps turning. */
export const closeAllRunning = (events: TimelineEvent[], status: ClosingStatus): TimelineEvent[] =>
  events.map((event) => (event.status === 'running' ? { ...event, status } : event))

export function closeMostRecentRunning(
  events: TimelineEvent[],
  matches: (event: TimelineEvent) => boolean,
  status: ClosingStatus,
): TimelineEvent[] {
  const index = events.findLastIndex((event) => event.status === 'running' && matches(event))
  const event = events[index]
  return event
    ? events.with(index, { ...event, status, duration: Date.now() - event.timestamp })
    : events
}
