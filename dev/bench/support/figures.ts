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
