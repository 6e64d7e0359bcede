import type { Code, Construct, Effects, Extension, TokenizeContext } from 'micromark-util-types'

export const MAX_PARAGRAPH_LENGTH = 50_000

/**
 * What a text may cost the parser, about half a second. A count, so that it ends at the same place on
 * every machine. All blocks are read before what stands in them, so each has a bound of its own.
 */
const MAX_STEPS = { blocks: 50_000_000, words: 50_000_000 }
/** In steps of a look at one earlier event. */
const TRY_STEPS = { blocks: 2000, words: 500 }
const CHARACTER_STEPS = 10
/** Each is a piece of its own, which the parser joins to the others. */
const LINE_STEPS = 300
const CELL_STEPS = 1000
const COPY_STEPS = 3
const START_STEPS = 15_000

/** Says where a text begins that would hold the page if it were read. */
export class TooCostlyText extends Error {
  constructor(readonly offset: number) {
    super('This text is too costly to read')
  }
}

const PIPE = 124
/** In the parser's own codes, in which a blank is -1 and a tab -2. */
const isLineEnd = (code: Code) => code !== null && code < -2

type Parser = TokenizeContext['parser']
type Kind = keyof typeof MAX_STEPS

const FIELDS = {
  document: 'blocks',
  flowInitial: 'blocks',
  flow: 'blocks',
  contentInitial: 'words',
  string: 'words',
  text: 'words',
} as const satisfies Record<string, Kind>

let taken = 0
/** How many steps all texts together have taken so far. */
export const stepsTaken = () => taken

/** Makes all that a parser may try count its steps. */
function countSteps({ constructs, lazy }: Parser): void {
  taken += START_STEPS
  const steps = { blocks: 0, words: 0 }
  const add = (context: TokenizeContext, kind: Kind, count: number) => {
    steps[kind] += count
    taken += count
    if (steps[kind] > MAX_STEPS[kind]) throw new TooCostlyText(context.now().offset)
  }

  const counted = new WeakSet<Effects>()
  const countCharacters = (context: TokenizeContext, kind: Kind, effects: Effects) => {
    if (counted.has(effects)) return
    counted.add(effects)
    const { consume } = effects
    effects.consume = (code) => {
      const isCell = kind === 'blocks' && code === PIPE
      add(context, kind, isCell ? CELL_STEPS : isLineEnd(code) ? LINE_STEPS : CHARACTER_STEPS)
      consume(code)
    }
  }

  let line = 0
  let depth = 0
  const counting = (construct: Construct, kind: Kind): Construct => {
    const { tokenize, continuation, exit, resolveTo } = construct
    return {
      ...construct,
      tokenize(effects, ok, nok) {
        countCharacters(this, kind, effects)
        // It may look for its beginning.
        const looksBack = kind === 'words' || lazy[this.now().line]
        add(this, kind, TRY_STEPS[kind] + (looksBack ? this.events.length : 0))
        return tokenize.call(this, effects, ok, nok)
      },
      ...(continuation && {
        continuation: {
          ...continuation,
          tokenize(effects, ok, nok) {
            const at = this.now().line
            depth = at === line ? depth + 1 : 1
            line = at
            add(this, kind, TRY_STEPS[kind] + depth)
            return (continuation as Construct).tokenize.call(this, effects, ok, nok)
          },
        } satisfies Construct,
      }),
      // The end of a container is put in among the events before it, and so is the start of a heading.
      ...(exit && {
        exit(effects) {
          add(this, kind, COPY_STEPS * this.events.length)
          exit.call(this, effects)
        },
      }),
      ...(resolveTo && {
        resolveTo(events, context) {
          add(context, kind, COPY_STEPS * events.length)
          return resolveTo(events, context)
        },
      }),
    }
  }

  const known = new Map<Construct, Construct>()
  for (const [field, kind] of Object.entries(FIELDS)) {
    const lists = constructs[field as keyof typeof FIELDS] as Record<string, Construct[]>
    for (const code in lists) {
      lists[code] = lists[code]!.map((construct) => {
        if (!known.has(construct)) known.set(construct, counting(construct, kind))
        return known.get(construct)!
      })
    }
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
