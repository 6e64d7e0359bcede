import {
  closeMostRecentRunning,
  type TimelineEntry,
  type TimelineEvent,
  timelineEvent,
} from '../../model/timeline/entries'
import type { GetStore, SetStore, Slice } from '../store'

const MAX_ENTRIES = 500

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

export function addEntry(get: GetStore, entry: TimelineEntry): void {
  get().addTimelineEvent(timelineEvent(entry))
}

export function closeEntry(
  set: SetStore,
  matches: (event: TimelineEvent) => boolean,
  isSuccess: boolean,
): void {
  set(({ timelineEvents }) => ({
    timelineEvents: closeMostRecentRunning(
      timelineEvents,
      matches,
      isSuccess ? 'success' : 'error',
    ),
  }))
}
