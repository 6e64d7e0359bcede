import { isRecord } from '../values'

/** One replacement of an edit call. */
export interface EditBlock {
  oldText: string
  newText: string
}

const OLD_TEXT_KEYS = ['oldText', 'old_text', 'old_string', 'oldString', 'old_str', 'before']
const NEW_TEXT_KEYS = ['newText', 'new_text', 'new_string', 'newString', 'new_str', 'after']

/** What an edit call replaces, whichever names its agent has for that. */
export function editsOf(args: Record<string, unknown>): EditBlock[] {
  const listed = Array.isArray(args.edits) ? args.edits.flatMap(editBlock) : []
  return listed.length > 0 ? listed : editBlock(args)
}

function editBlock(source: unknown): EditBlock[] {
  if (!isRecord(source)) return []
  const oldText = stringField(source, OLD_TEXT_KEYS)
  const newText = stringField(source, NEW_TEXT_KEYS)
  return oldText === undefined || newText === undefined ? [] : [{ oldText, newText }]
}

function stringField(source: Record<string, unknown>, keys: string[]): string | undefined {
  return keys.map((key) => source[key]).find((value) => typeof value === 'string')
}
