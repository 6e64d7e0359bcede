/**
 * Repeated, or brought in from outside, before anything could be counted. Some drawing programs only
 * shorten the addresses of name spaces so.
 */
const COMES_LATER = /<!ENTITY(?!\s+\w+\s+"http:[^"&<%]{0,99}"\s*>)|<\?xml-stylesheet/i
/** The form that icons have in diagrams. */
const INNER_SVG = /^data:image\/svg\+xml;base64,([\w+/]+=*)$/
const OTHER_ENCODING = /^<\?xml[^>]*encoding\s*=\s*["'](?!utf-8["'])/i

/** Throws where a picture holds what can't be counted. */
export function parseSvg(svg: string): Element {
  if (COMES_LATER.test(svg)) throw new Error('Holds what is not there yet')
  const { documentElement: root } = new DOMParser().parseFromString(svg, 'image/svg+xml')
  if (root.localName !== 'svg') throw new Error('Is no picture as it stands')
  return root
}

/** The picture that an address holds whole; null for any other address. */
export function readInnerSvg(address: string): Element | null {
  const code = INNER_SVG.exec(address)?.[1]
  if (!code) return null
  const bytes = Uint8Array.from(atob(code), (byte) => byte.charCodeAt(0))
  const svg = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  if (OTHER_ENCODING.test(svg)) throw new Error('Reads otherwise when it is drawn')
  return parseSvg(svg)
}
