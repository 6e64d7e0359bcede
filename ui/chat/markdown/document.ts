import { endPlain, type MarkdownDocument, readOn } from './document-part'
import { stepsTaken } from './step-count'

export type { MarkdownDocument }

/** A long text is read part by part: the parser looks back through all that it has read before. */
const PART_LENGTH = 4000
const MAX_STEPS_AT_ONCE = 100_000_000
/** Links and footnotes anywhere in the text may refer to these, so it is then read whole. */
const MAY_BE_DEFINITION = /^[ >]*\[[^\]\n]+\]:/m

/**
 * Parses a text anew or, when it continues the text of `previous`, from its last blocks on. Settled
 * blocks are then the same objects as before, so that their views need no new drawing.
 */
export function parseDocument(
  content: string,
  singleDollarMath: boolean,
  previous?: MarkdownDocument,
): MarkdownDocument {
  const start = stepsTaken()
  const continues =
    previous?.singleDollarMath === singleDollarMath &&
    content.startsWith(previous.content.slice(0, previous.settledLength))
  let document = continues ? previous : undefined
  let readsWhole =
    document?.plainFrom !== undefined ||
    MAY_BE_DEFINITION.test(content.slice(document?.settledLength))
  for (;;) {
    const { settledLength = 0, content: read = '' } = document ?? {}
    // Blocks that are longer than a part are read again with so much more that it costs little.
    const end = settledLength + Math.max(PART_LENGTH, 4 * (read.length - settledLength))
    const lineEnd = readsWhole ? 0 : content.indexOf('\n', end) + 1
    const part = content.slice(0, lineEnd || undefined)
    const before = stepsTaken()
    const next = readOn(part, singleDollarMath, document)
    const steps = stepsTaken() - before
    const isLate = stepsTaken() - start > MAX_STEPS_AT_ONCE
    if (next.plainFrom !== undefined && part !== content && !isLate) {
      // What looks costly may be half a formula.
      readsWhole = true
      continue
    }
    document = next
    const { length } = document.content
    if (length === content.length) return { ...document, steps }
    if (isLate) return { ...endPlain(content, document, length), steps }
  }
}
