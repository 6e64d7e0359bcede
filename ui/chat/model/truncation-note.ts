/** What the agents' read tool appends when a file goes on. */
const READ_TRUNCATION_RE = /^\[\d+ more lines? in file\b.*\]$/

/** Takes the agents' note that the file goes on off the end of a read result. */
export function splitReadTruncationNote(text: string): { code: string; note?: string } {
  const lines = text.split('\n')
  const last = lines.findLastIndex((line) => line.trim() !== '')
  const note = lines[last]?.trim() ?? ''
  if (!READ_TRUNCATION_RE.test(note)) return { code: text }
  const end = lines.findLastIndex((line, index) => index < last && line.trim() !== '')
  return { code: lines.slice(0, end + 1).join('\n'), note }
}
