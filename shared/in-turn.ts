export type InTurn = <Result>(change: () => Promise<Result>) => Promise<Result>

/** Runs what it is given one after the other; a failure ends only its own. */
export function inTurn(): InTurn {
  let last: Promise<unknown> = Promise.resolve()
  return (change) => {
    const result = last.then(change)
    last = result.catch(() => {})
    return result
  }
}
