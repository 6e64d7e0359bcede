import type { TokenizeContext } from 'micromark-util-types'

/**
 * What a text may cost the parser, about half a second. A count, so that it ends at the same place on
 * every machine. All blocks are read before what stands in them, so each has a bound of its own.
 */
const MAX_STEPS = { blocks: 50_000_000, words: 50_000_000 }
export type Kind = keyof typeof MAX_STEPS

/** Says where a text begins that would hold the page if it were read. */
export class TooCostlyText extends Error {
  constructor(readonly offset: number) {
    super('This text is too costly to read')
  }
}

let taken = 0
/** How many steps all texts together have taken so far. */
export const stepsTaken = () => taken

/** To make a parser ready takes as long. */
const START_STEPS = 15_000

/** The steps of one text. Each is about as long as a look at one earlier event. */
export class StepCount {
  private readonly steps = { blocks: 0, words: 0 }

  constructor() {
    taken += START_STEPS
  }

  add(kind: Kind, steps: number, context: TokenizeContext): void {
    this.steps[kind] += steps
    taken += steps
    if (this.steps[kind] > MAX_STEPS[kind]) throw new TooCostlyText(context.now().offset)
  }
}
