import type { ChatSidePanel, View } from './views'

/** What can be placed around the conversation. Side panels go by the names that the store has. */
export type Pane =
  | ChatSidePanel
  | 'filePreview'
  | 'imagePreview'
  | 'review'
  | 'terminal'
  | 'fileSearch'
  | 'council'
  | 'projectPicker'

/** Where several are open, the later one lies on top. */
export type PageDialog =
  | 'extension-ui'
  | 'linked-task-dialog'
  | 'task-launcher'
  | 'confirm'
  | 'note-picker'
  | 'command-palette'

export type Place =
  View | PageDialog | `pane:${Pane}` | 'model-picker' | 'dictation' | 'workflow-runs'

const offered = new Set<Place>()

export function offer(places: Place[]): void {
  for (const place of places) offered.add(place)
}

/** Nothing leads to what the page doesn't have: no key, command, menu or button. */
export const isOffered = (place: Place): boolean => offered.has(place)
