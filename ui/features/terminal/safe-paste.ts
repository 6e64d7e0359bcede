const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'
/** All that a keyboard sends with Ctrl and the like, save tabs and line ends. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what this is about
const CONTROL = /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g
const PICTURES = 0x2400
const DELETE = 0x7f
const DELETE_PICTURE = '\u2421'

const pictureOf = (control: string): string => {
  const code = control.charCodeAt(0)
  return code === DELETE ? DELETE_PICTURE : String.fromCharCode(PICTURES + code)
}

/**
 * A shell takes what is pasted as text, until it is told that the paste ends or is interrupted. A web
 * page may put both into what is copied from it, with a command behind; they are only shown here.
 */
export function safePaste(data: string): string {
  if (!data.startsWith(PASTE_START) || !data.endsWith(PASTE_END)) return data
  const text = data.slice(PASTE_START.length, -PASTE_END.length)
  return PASTE_START + text.replace(CONTROL, pictureOf) + PASTE_END
}
