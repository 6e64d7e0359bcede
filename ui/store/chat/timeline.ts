import type { TimelineEvent } from '../../model/timeline/entries'
import type { Slice } from '../store'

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
