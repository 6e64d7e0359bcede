// Git writes unusual path names quoted, byte by byte. Both processes read and
// write that form here, since the page sends back patches that must match.

export const DIFF_HEADER = 'diff --git '
export const GIT_DIFF_OLD_SIDE = 'a/'
export const GIT_DIFF_NEW_SIDE = 'b/'

const BACKSLASH = '\\'
const QUOTE = '"'
const FIRST_PRINTABLE_BYTE = 32
const DELETE_BYTE = 127
const OCTAL_ESCAPE_LENGTH = 3

const ESCAPE_LETTERS = new Map([
  [7, 'a'],
  [8, 'b'],
  [9, 't'],
  [10, 'n'],
  [11, 'v'],
  [12, 'f'],
  [13, 'r'],
  [34, QUOTE],
  [92, BACKSLASH],
])
const ESCAPED_BYTES = new Map([...ESCAPE_LETTERS].map(([byte, letter]) => [letter, byte]))

const encoder = new TextEncoder()
const strictDecoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

/** The path as git prints it: bare where no byte needs an escape. */
export function quoteGitPath(path: string | Uint8Array): string {
  const bytes = typeof path === 'string' ? encoder.encode(path) : path
  return quoteGitBytes(bytes) ?? strictDecoder.decode(bytes)
}

/** Null where no byte needs an escape. */
export function quoteGitBytes(bytes: Uint8Array): string | null {
  let quoted = ''
  let hasEscape = false
  for (const byte of bytes) {
    const letter = ESCAPE_LETTERS.get(byte)
    if (letter === undefined && byte >= FIRST_PRINTABLE_BYTE && byte < DELETE_BYTE) {
      quoted += String.fromCharCode(byte)
      continue
    }
    hasEscape = true
    quoted += BACKSLASH + (letter ?? byte.toString(8).padStart(OCTAL_ESCAPE_LENGTH, '0'))
  }
  return hasEscape ? `"${quoted}"` : null
}

/** The bytes of the quoted path whose opening quote stands at `start`; `end` lies just past its closing one. */
export function readQuotedGitBytes(
  text: string,
  start: number,
): { bytes: Uint8Array; end: number } | null {
  if (text[start] !== QUOTE) return null
  const bytes: number[] = []
  for (let at = start + 1; at < text.length; ) {
    const char = String.fromCodePoint(text.codePointAt(at)!)
    if (char === QUOTE) return { bytes: new Uint8Array(bytes), end: at + 1 }
    if (char !== BACKSLASH) {
      bytes.push(...encoder.encode(char))
      at += char.length
      continue
    }
    const escaped = ESCAPED_BYTES.get(text[at + 1] ?? '')
    const octal = text.slice(at + 1, at + 1 + OCTAL_ESCAPE_LENGTH)
    if (escaped !== undefined) {
      bytes.push(escaped)
      at += 2
    } else if (/^[0-3][0-7]{2}$/.test(octal)) {
      bytes.push(Number.parseInt(octal, 8))
      at += 1 + OCTAL_ESCAPE_LENGTH
    } else return null
  }
  return null
}

export function readQuotedGitPath(
  text: string,
  start: number,
): { path: string; end: number } | null {
  const quoted = readQuotedGitBytes(text, start)
  try {
    return quoted && { path: strictDecoder.decode(quoted.bytes), end: quoted.end }
  } catch {
    return null
  }
}

/** The path that fills a whole field, as after "rename from ". */
export function decodeGitPathField(field: string): string | null {
  if (!field.startsWith(QUOTE)) return field || null
  const quoted = readQuotedGitPath(field, 0)
  return quoted?.end === field.length ? quoted.path : null
}

/** The repository's path as seen from a folder inside it; `prefix` is that folder with a final "/". */
export function workspaceRelativeGitPath(path: string, prefix: string): string {
  if (path.startsWith(prefix)) return path.slice(prefix.length)
  return '../'.repeat(prefix.split('/').filter(Boolean).length) + path
}
