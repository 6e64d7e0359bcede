import { readFileSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import { type EditBlock, editsOf } from '../../../shared/agent/edits'

/** Of the removed and of the added lines of one change. */
const MAX_LINES = 8
const MAX_COLUMNS = 200
const MAX_CHANGES = 4
const MAX_FILE_BYTES = 1_000_000

/** The text that a write would replace; empty where there is none to compare with. */
function textAt(path: string): string {
  try {
    const stats = statSync(path)
    return stats.isFile() && stats.size <= MAX_FILE_BYTES ? readFileSync(path, 'utf8') : ''
  } catch {
    return ''
  }
}

function changesOf(input: Record<string, unknown>, cwd: string): EditBlock[] {
  const { content, path } = input
  if (typeof content !== 'string') return editsOf(input)
  return [{ oldText: typeof path === 'string' ? textAt(resolve(cwd, path)) : '', newText: content }]
}

/** The end of the last line begins another only where there is a text to compare with. */
const linesOf = (text: string, other: string) =>
  text ? (other ? text : text.replace(/\r?\n$/, '')).split(/\r?\n/) : []

function marked(lines: string[], sign: string): string[] {
  const shown = lines.slice(0, MAX_LINES).map((line) => {
    const cut = line.length > MAX_COLUMNS ? `${line.slice(0, MAX_COLUMNS)}…` : line
    return `${sign} ${cut}`
  })
  return lines.length > MAX_LINES ? [...shown, `${sign} …`] : shown
}

/** Only what differs: an edit names its place by the lines around it. */
function changedLines({ oldText, newText }: EditBlock): string[] {
  const before = linesOf(oldText, newText)
  const after = linesOf(newText, oldText)
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let end = 0
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++
  return [
    ...marked(before.slice(start, before.length - end), '-'),
    ...marked(after.slice(start, after.length - end), '+'),
  ]
}

/** The first lines of what an edit or a write changes; empty for any other call. */
export function changeExcerpt(input: Record<string, unknown>, cwd: string): string {
  const changes = changesOf(input, cwd)
  const lines = changes.slice(0, MAX_CHANGES).flatMap(changedLines)
  return [...lines, ...(changes.length > MAX_CHANGES ? ['…'] : [])].join('\n')
}
