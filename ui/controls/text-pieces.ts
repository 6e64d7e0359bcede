const MAX_PIECE = 2000
/** Ends at a line's end or at least between words, if there is one, and never before an accent. */
const PIECE = new RegExp(
  `[^]{1,${MAX_PIECE}}\\n|[^]{1,${MAX_PIECE}}\\s|[^]{${MAX_PIECE}}\\p{M}*`,
  'uy',
)

/**
 * Cuts a plain text of any length into what the browser lays out in no time: each piece is drawn as
 * a block. What is added at the end changes only the last one.
 */
export function textPieces(text: string): string[] {
  const pieces: string[] = []
  let from = 0
  while (text.length - from > 2 * MAX_PIECE) {
    PIECE.lastIndex = from
    const [piece] = PIECE.exec(text)!
    pieces.push(piece)
    from += piece.length
  }
  return [...pieces, text.slice(from)]
}
