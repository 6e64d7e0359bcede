import { createReadStream } from 'node:fs'

/**
 * The lines of a file from a byte on, as they stream in; stopping early closes the file.
 * Unlike the platform's own line reader it leaves U+2028 and U+2029 alone, which JSON texts may hold.
 */
export async function* readLines(path: string, start = 0): AsyncGenerator<string> {
  let open: string[] = []
  let carry = ''
  for await (const chunk of createReadStream(path, { encoding: 'utf8', start })) {
    let text: string = carry + chunk
    // A CR at the very end may be the first half of CR LF.
    carry = text.endsWith('\r') ? '\r' : ''
    if (carry) text = text.slice(0, -1)
    const pieces = text.split(text.includes('\r') ? /\r\n|\n|\r/ : '\n')
    for (const piece of pieces.slice(0, -1)) {
      open.push(piece)
      yield open.join('')
      open = []
    }
    open.push(pieces.at(-1)!)
  }
  const last = open.join('')
  if (last) yield last
}
