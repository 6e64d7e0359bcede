/**
 * Repeated, or brought in from outside, before anything could be counted. Some drawing programs only
 * shorten the addresses of name spaces so.
 */
const COMES_LATER = /<!ENTITY(?!\s+\w+\s+"http:[^"&<%]{0,99}"\s*>)|<\?xml-stylesheet/i
/** The form that icons have in diagrams. */
const INNER_SVG = /^data:image\/svg\+xml;base64,([\w+/]+=*)$/
const OTHER_ENCODING = /^<\?xml[^>]*encoding\s*=\s*["'](?!utf-8["'])/i

/** Thousands of paragraphs in one another end the program that lays them out. */
const TOO_DEEP = `${'* > '.repeat(200)}*`

/** Throws where a picture holds what can't be counted. */
export function parseSvg(svg: string): Element {
  if (COMES_LATER.test(svg)) throw new Error('Holds what is not there yet')
  const { documentElement: root } = new DOMParser().parseFromString(svg, 'image/svg+xml')
  if (root.localName !== 'svg') throw new Error('Is no picture as it stands')
  if (root.querySelector(TOO_DEEP)) throw new Error('Nests more than can be laid out')
  return root
}

/** The picture that a value is the address of; null for one that has no picture in it. */
export function readInnerSvg(value: string): Element | null {
  const code = INNER_SVG.exec(value)?.[1]
  if (!code) {
    if (/data:\s*(?:text|image\/svg)/i.test(value)) throw new Error('Has one in another form')
    return null
  }
  const bytes = Uint8Array.from(atob(code), (byte) => byte.charCodeAt(0))
  const svg = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  if (OTHER_ENCODING.test(svg)) throw new Error('Reads otherwise when it is drawn')
  return parseSvg(svg)
}
