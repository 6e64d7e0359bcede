/**
 * Builds a file URL from the segments of a path, each encoded on its own so that the slashes
 * between them survive.
 */
const encodeAll = (segments: string[]) => segments.map(encodeURIComponent).join('/')

export function toFileUrl(absolutePath: string): string {
  if (/^[\\/]{2}/.test(absolutePath)) {
    return `file://${encodeAll(absolutePath.slice(2).split(/[\\/]/))}`
  }
  if (/^[A-Za-z]:[\\/]/.test(absolutePath)) {
    // The drive stays out of the encoding, which would turn C: into C%3A.
    return `file:///${absolutePath.slice(0, 2)}/${encodeAll(absolutePath.slice(3).split(/[\\/]/))}`
  }
  return `file:///${encodeAll(absolutePath.replace(/^\//, '').split('/'))}`
}
