import type { Code, Construct, Extension, State, TokenizeContext } from 'micromark-util-types'

/** Each of these lets the parser look at all the others of its paragraph again. */
const MAX_MARKS_A_PARAGRAPH = 4000
/** After these it may look for their end through all the rest. */
const SEARCHING_MARKS = '<`$'
const SEARCHING_WEIGHT = 8
export const MAX_PARAGRAPH_LENGTH = 50_000
/** Lists and quotes in each other don't begin further to the right. */
const MAX_CONTAINER_COLUMN = 120
const MAX_BLOCKS = 2000

/** Says where a text begins that would hold the page if it were read. */
export class TooCostlyText extends Error {
  constructor(readonly offset: number) {
    super('This text is too costly to read')
  }
}

const marksSeen = new WeakMap<TokenizeContext, number>()
const blocksSeen = new WeakMap<TokenizeContext['parser'], number>()

/** Takes nothing, it only looks at the place that the parser has reached. */
const lookingAt = (look: (context: TokenizeContext, code: Code) => void): Construct => ({
  partial: true,
  tokenize(_, __, goOn): State {
    return (code) => {
      look(this, code)
      return goOn(code)
    }
  },
})

/** Where a run of the same sign goes on, the parser must not begin another code or formula. */
const runStart = (construct: Construct, sign: string): Construct => ({
  ...construct,
  previous: (code) => code !== sign.charCodeAt(0),
})

const mark = lookingAt((context, code) => {
  const weight = SEARCHING_MARKS.includes(String.fromCharCode(code ?? 0)) ? SEARCHING_WEIGHT : 1
  const marks = (marksSeen.get(context) ?? 0) + weight
  marksSeen.set(context, marks)
  const { offset } = context.now()
  // A paragraph that begins with a mark has no event yet.
  const start = context.events[0]?.[1].start.offset ?? offset
  if (marks > MAX_MARKS_A_PARAGRAPH || offset - start > MAX_PARAGRAPH_LENGTH) {
    throw new TooCostlyText(start)
  }
})

const container = lookingAt((context) => {
  const { column, offset } = context.now()
  if (column > MAX_CONTAINER_COLUMN) throw new TooCostlyText(offset)
})

const block = lookingAt((context) => {
  const blocks = (blocksSeen.get(context.parser) ?? 0) + 1
  blocksSeen.set(context.parser, blocks)
  if (blocks > MAX_BLOCKS) throw new TooCostlyText(context.now().offset)
})

const at = (characters: string, construct: Construct) =>
  Object.fromEntries([...characters].map((character) => [character.charCodeAt(0), construct]))

export const parserBounds: Extension = {
  text: {
    ...at('*_~[]!<&\\', mark),
    ...at('`', runStart(mark, '`')),
    ...at('$', runStart(mark, '$')),
  },
  document: at('>-+*0123456789', container),
  flow: { null: block },
}
