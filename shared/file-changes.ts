import type { FileChangeEvent } from './types/files'

/** Any file may be another, as after a change of branch. */
export const WHOLE_TREE_CHANGE: FileChangeEvent = { changeType: 'change', relativePath: '.' }
