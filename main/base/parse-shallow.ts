/** More than any tool's result has. What is far deeper can be neither sent to the page nor drawn. */
const MAX_DEPTH = 500
const LEFT_OUT = '… nested too deeply to be shown'

const isNested = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null

function cutBelow(depth: number, value: Record<string, unknown>): void {
  if (depth > 1) {
    // A long list's keys would take longer than its parsing.
    for (const member of Object.values(value)) if (isNested(member)) cutBelow(depth - 1, member)
    return
  }
  for (const key of Object.keys(value)) if (isNested(value[key])) value[key] = LEFT_OUT
}

/** Parses JSON from outside, down to a depth that everybody can work with. */
export function parseShallow(text: string): unknown {
  const value: unknown = JSON.parse(text)
  // Each level takes a character to open it and one to close it.
  if (text.length > 2 * MAX_DEPTH && isNested(value)) cutBelow(MAX_DEPTH, value)
  return value
}
