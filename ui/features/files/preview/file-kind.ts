/**
 * Picks how a file is shown from its ending alone; what matches no pattern is text.
 */
export type FileKind = 'markdown' | 'html' | 'pdf' | 'text'

const KINDS: [FileKind, RegExp][] = [
  ['markdown', /\.(md|markdown|mdx)$/i],
  ['html', /\.html?$/i],
  ['pdf', /\.pdf$/i],
]

export const fileKindOf = (path: string): FileKind =>
  KINDS.find(([, name]) => name.test(path))?.[0] ?? 'text'
