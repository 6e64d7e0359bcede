import type { PageDialog } from '../frame/page-dialogs'
import type { CHAT_PANES } from '../frame/panes'
import type { View } from '../store/views/views'

export type Place =
  | View
  | PageDialog
  | `pane:${keyof typeof CHAT_PANES}`
  | 'model-picker'
  | 'dictation'
  | 'workflow-runs'

const offered = new Set<Place>()

export function offer(places: Place[]): void {
  for (const place of places) offered.add(place)
}

/** Nothing leads to what the page doesn't have: no key, command, menu or button. */
export const isOffered = (place: Place): boolean => offered.has(place)
