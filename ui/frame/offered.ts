import type { ChatSidePanel, View } from '../store/views'

type Place =
  | View
  | `${ChatSidePanel}-panel`
  | 'terminal'
  | 'review'
  | 'preview'
  | 'model-picker'
  | 'note-picker'
  | 'file-search'
  | 'task-launcher'
  | 'linked-task-dialog'
  | 'workflow-runs'
  | 'dictation'

/**
 * What the page has by now. Nothing leads to anything else: no key, command, menu or button.
 * Whoever builds one of these adds its name, and a view also its panel in `views.tsx`.
 */
export const OFFERED = ['chat'] as const satisfies Place[]

export type OfferedView = Extract<(typeof OFFERED)[number], View>

export const isOffered = (place: Place): boolean => (OFFERED as readonly Place[]).includes(place)
