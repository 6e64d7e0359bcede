import { type EditBlock, editsOf } from '../../../shared/agent/edits'
import { parseArguments } from './tool-vocabulary'

export interface EditStats {
  added: number
  removed: number
}

export function parseEdits(argumentsText: string): EditBlock[] | undefined {
  const args = parseArguments(argumentsText)
  const blocks = args ? editsOf(args) : []
  return blocks.length > 0 ? blocks : undefined
}

export function editStats(blocks: EditBlock[]): EditStats {
  const lines = (text: string) => (text === '' ? 0 : text.split('\n').length)
  return {
    added: blocks.reduce((sum, { newText }) => sum + lines(newText), 0),
    removed: blocks.reduce((sum, { oldText }) => sum + lines(oldText), 0),
  }
}
