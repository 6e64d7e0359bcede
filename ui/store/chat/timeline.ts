import { generateId } from '../../ids'
import type { Slice } from '../store'

const MAX_ENTRIES = 500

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
export type ClosingStatus = Exclude<TimelineEvent['status'], 'running'>

export interface TimelineSlice {
  /** The agent's activity in the shown session. */
  timelineEvents: TimelineEvent[]
  addTimelineEvent: (event: TimelineEvent) => void
  clearTimeline: () => void
}

export const createTimelineSlice: Slice<TimelineSlice> = (set) => ({
  timelineEvents: [],
  addTimelineEvent: (event) =>
    set(({ timelineEvents }) => ({
      timelineEvents: [...timelineEvents, event].slice(-MAX_ENTRIES),
    })),
  clearTimeline: () => set({ timelineEvents: [] }),
})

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
