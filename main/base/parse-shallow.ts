/** More than any tool's result has. What is far deeper can be neither sent to the page nor drawn. */
const MAX_DEPTH = 500
const LEFT_OUT = '… nested too deeply to be shown'

const isNested = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null

function cutBelow(depth: number, value: Record<string, unknown>): void {
  for (const key of Object.keys(value)) {
    const member = value[key]
    if (!isNested(member)) continue
    if (depth > 1) cutBelow(depth - 1, member)
    else value[key] = LEFT_OUT
  }
}

/** Parses JSON from outside, down to a depth that everybody can work with. */
export function parseShallow(text: string): unknown {
  const value: unknown = JSON.parse(text)
  // Each level takes a character to open it and one to close it.
  if (text.length > 2 * MAX_DEPTH && isNested(value)) cutBelow(MAX_DEPTH, value)
  return value
}
