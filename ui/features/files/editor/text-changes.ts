const LINES = /(?=\n)/
const WORDS = /(?<=\W)|(?=\W)/u
/** What is left after that many counts as changed, or a long file would stop the page. */
const MAX_COMPARED_PARTS = 1_000_000

interface TextChange {
  from: number
  to: number
  insert: string
}

/** A piece of the old list, and what stands in its place in the new one. */
interface Span {
  from: number
  to: number
  newFrom: number
  newTo: number
}

/** Something that is the same in both. */
interface Landmark {
  at: number
  newAt: number
  previous: Landmark | undefined
}

/** What turns one text into another: the lines that differ, and of those only the words that do. */
export function textChanges(
  before: string,
  after: string,
  [splitter, ...finer]: readonly RegExp[] = [LINES, WORDS],
  start = 0,
  budget = { parts: MAX_COMPARED_PARTS },
): TextChange[] {
  if (!splitter || !before || !after) {
    return [{ from: start, to: start + before.length, insert: after }]
  }
  const [parts, newParts] = [before.split(splitter), after.split(splitter)]
  const [places, newPlaces] = [placesOf(parts), placesOf(newParts)]
  return differences(parts, newParts, budget).flatMap(({ from, to, newFrom, newTo }) =>
    textChanges(
      before.slice(places[from], places[to]),
      after.slice(newPlaces[newFrom], newPlaces[newTo]),
      finer,
      start + places[from]!,
      budget,
    ),
  )
}

function placesOf(parts: string[]): number[] {
  const places = [0]
  for (const [index, { length }] of parts.entries()) places.push(places[index]! + length)
  return places
}

/** Between two landmarks the search begins anew: what is common in the whole may be rare there. */
function differences(parts: string[], newParts: string[], budget: { parts: number }): Span[] {
  const found: Span[] = []
  function compare({ from, to, newFrom, newTo }: Span): void {
    // From the end first: a new line then comes in before a line break, not after it, and leaves a
    // caret at the start of the next line where it is.
    while (from < to && newFrom < newTo && parts[to - 1] === newParts[newTo - 1]) {
      to--
      newTo--
    }
    while (from < to && newFrom < newTo && parts[from] === newParts[newFrom]) {
      from++
      newFrom++
    }
    if (from === to && newFrom === newTo) return
    const rest = { from, to, newFrom, newTo }
    budget.parts -= to - from + newTo - newFrom
    const landmarks = budget.parts > 0 ? findLandmarks(parts, newParts, rest) : []
    if (landmarks.length === 0) {
      found.push(rest)
      return
    }
    for (const { at, newAt } of [...landmarks, { at: to, newAt: newTo }]) {
      compare({ from, to: at, newFrom, newTo: newAt })
      from = at
      newFrom = newAt
    }
  }
  compare({ from: 0, to: parts.length, newFrom: 0, newTo: newParts.length })
  return found
}

/** What stands once in either list, less what has changed places. */
function findLandmarks(parts: string[], newParts: string[], span: Span): Landmark[] {
  const newPlaces = placesOfSingles(newParts, span.newFrom, span.newTo)
  /** The last one of the best row of each length: the best leaves the most room for more. */
  const rows: Landmark[] = []
  for (const [part, at] of placesOfSingles(parts, span.from, span.to)) {
    const newAt = newPlaces.get(part)
    if (newAt === undefined) continue
    let [length, most] = [0, rows.length]
    while (length < most) {
      const middle = (length + most) >> 1
      if (rows[middle]!.newAt < newAt) length = middle + 1
      else most = middle
    }
    rows[length] = { at, newAt, previous: rows[length - 1] }
  }
  const landmarks: Landmark[] = []
  for (let last = rows.at(-1); last; last = last.previous) landmarks.push(last)
  return landmarks.reverse()
}

function placesOfSingles(parts: string[], from: number, to: number): Map<string, number> {
  const places = new Map<string, number>()
  const repeated = new Set<string>()
  for (let at = from; at < to; at++) {
    const part = parts[at]!
    if (places.has(part)) repeated.add(part)
    else places.set(part, at)
  }
  for (const part of repeated) places.delete(part)
  return places
}
