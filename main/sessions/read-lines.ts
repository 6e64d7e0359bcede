import { createReadStream } from 'node:fs'

/** No agent writes such a line. */
const MAX_LINE_CHARS = 64 * 1024 * 1024
/** No JSON holds it as it is; a disk that lost its power may leave megabytes of it. */
const ZERO = '\0'

/**
 * The lines of a file from a byte on, as they stream in; stopping early closes the file.
 * Unlike the platform's own line reader it leaves U+2028 and U+2029 alone, which JSON texts may hold.
 * Of a line that is overlong or holds zeros only the beginning comes, which no longer parses.
 */
export async function* readLines(path: string, start = 0): AsyncGenerator<string> {
  let open: string[] = []
  let openChars = 0
  const add = (piece: string) => {
    openChars += piece.length
    if (openChars <= MAX_LINE_CHARS) open.push(piece)
    else open.length = Math.min(open.length, 1)
    if (piece.includes(ZERO)) openChars = Number.POSITIVE_INFINITY
  }
  let carry = ''
  for await (const chunk of createReadStream(path, { encoding: 'utf8', start })) {
    let text: string = carry + chunk
    // A CR at the very end may be the first half of CR LF.
    carry = text.endsWith('\r') ? '\r' : ''
    if (carry) text = text.slice(0, -1)
    const pieces = text.split(text.includes('\r') ? /\r\n|\n|\r/ : '\n')
    for (const piece of pieces.slice(0, -1)) {
      add(piece)
      yield open.join('')
      open = []
      openChars = 0
    }
    add(pieces.at(-1)!)
  }
  const last = open.join('')
  if (last) yield last
}
