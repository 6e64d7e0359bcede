/**
 * Every module in `dev/bench/` exports a function that measures and answers such figures. A bound
 * is a count or a ratio within one run, since machines differ; a figure without one only informs.
 */
export interface Figure {
  name: string
  value: number
  bound?: number
  ok: boolean
}

export const atMost = (name: string, value: number, bound: number): Figure => ({
  name,
  value,
  bound,
  ok: value <= bound,
})

export const toKnow = (name: string, value: number): Figure => ({ name, value, ok: true })

/** Unlike a mean it ignores the few that waited for other work on the machine. */
export const median = (values: number[]): number =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
