import type { Code, Construct, Effects, Extension, TokenizeContext } from 'micromark-util-types'
import { type Kind, StepCount } from './step-count'

const TRY_STEPS = { blocks: 2000, words: 500 }
const CHARACTER_STEPS = 10
/** Each is a piece of its own, which the parser joins to the others. */
const LINE_STEPS = 300
const CELL_STEPS = 1000
/** For each earlier event, when something is put in among them. */
const INSERT_STEPS = 3
/** For each character before a list or quote, which may all be others that it stands in. */
const COLUMN_STEPS = 10

const PIPE = 124
/** In the parser's own codes, in which a blank is -1 and a tab -2. */
const isLineEnd = (code: Code) => code !== null && code < -2

type Parser = TokenizeContext['parser']

const FIELDS = {
  document: 'blocks',
  flowInitial: 'blocks',
  flow: 'blocks',
  contentInitial: 'words',
  string: 'words',
  text: 'words',
} as const satisfies Record<string, Kind>

/** Makes all that a parser may try count its steps. */
function countSteps({ constructs }: Parser): void {
  const count = new StepCount()
  const counted = new WeakSet<Effects>()
  const known = new Map<Construct, Construct>()
  for (const [field, kind] of Object.entries(FIELDS)) {
    const lists = constructs[field as keyof typeof FIELDS] as Record<string, Construct[]>
    for (const code in lists) {
      lists[code] = lists[code]!.map((construct) => {
        if (!known.has(construct)) known.set(construct, counting(construct, kind, count, counted))
        return known.get(construct)!
      })
    }
  }
}

/** `counted` are the tokenizers whose characters are counted already. */
function counting(
  construct: Construct,
  kind: Kind,
  count: StepCount,
  counted: WeakSet<Effects>,
): Construct {
  const { tokenize, continuation, exit, resolveTo } = construct
  const bounded: Construct = {
    ...construct,
    tokenize(effects, ok, nok) {
      if (!counted.has(effects)) countCharacters(this, effects, kind, count)
      counted.add(effects)
      const { line, column } = this.now()
      const looksBack = kind === 'words' || this.parser.lazy[line]
      const before = looksBack ? this.events.length : continuation ? COLUMN_STEPS * column : 0
      count.add(kind, TRY_STEPS[kind] + before, this)
      return tokenize.call(this, effects, ok, nok)
    },
  }
  if (continuation) {
    const goOn = (continuation as Construct).tokenize
    bounded.continuation = {
      ...continuation,
      tokenize(effects, ok, nok) {
        count.add(kind, TRY_STEPS[kind] + this.now().column, this)
        return goOn.call(this, effects, ok, nok)
      },
    }
  }
  if (exit) {
    bounded.exit = function (effects) {
      count.add(kind, INSERT_STEPS * this.events.length, this)
      exit.call(this, effects)
    }
  }
  if (resolveTo) {
    bounded.resolveTo = (events, context) => {
      count.add(kind, INSERT_STEPS * events.length, context)
      return resolveTo(events, context)
    }
  }
  return bounded
}

function countCharacters(
  context: TokenizeContext,
  effects: Effects,
  kind: Kind,
  count: StepCount,
): void {
  const { consume } = effects
  effects.consume = (code) => {
    const isCell = kind === 'blocks' && code === PIPE
    const steps = isCell ? CELL_STEPS : isLineEnd(code) ? LINE_STEPS : CHARACTER_STEPS
    count.add(kind, steps, context)
    consume(code)
  }
}

const bounded = new WeakSet<Parser>()

/** The parser makes its lists of constructs anew for each text, and tries this one before any other. */
const first: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    if (bounded.has(this.parser)) return nok
    bounded.add(this.parser)
    countSteps(this.parser)
    return effects.attempt(this.parser.constructs.document, ok, nok)
  },
}

const CONTAINER_STARTS = '>[-+*0123456789'

export const parserBounds: Extension = {
  document: {
    ...Object.fromEntries([...CONTAINER_STARTS].map((sign) => [sign.charCodeAt(0), first])),
    null: first,
  },
}
