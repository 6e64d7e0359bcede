import { isRecord } from '../../../shared/values'
import { parseArguments } from './tool-vocabulary'

/** One replacement of an edit call. */
export interface EditBlock {
  oldText: string
  newText: string
}

export interface EditStats {
  added: number
  removed: number
}

const OLD_TEXT_KEYS = ['oldText', 'old_text', 'old_string', 'oldString', 'old_str', 'before']
const NEW_TEXT_KEYS = ['newText', 'new_text', 'new_string', 'newString', 'new_str', 'after']

export function parseEdits(argumentsText: string): EditBlock[] | undefined {
  const args = parseArguments(argumentsText)
  if (!args) return undefined
  const listed = Array.isArray(args.edits) ? args.edits.flatMap(editBlock) : []
  const blocks = listed.length > 0 ? listed : editBlock(args)
  return blocks.length > 0 ? blocks : undefined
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

export function editStats(blocks: EditBlock[]): EditStats {
  const lines = (text: string) => (text === '' ? 0 : text.split('\n').length)
  return {
    added: blocks.reduce((sum, { newText }) => sum + lines(newText), 0),
    removed: blocks.reduce((sum, { oldText }) => sum + lines(oldText), 0),
  }
}
