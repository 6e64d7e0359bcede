import { currentRequest } from '../base/current-request'

type Answer = Promise<string | null>

let known = new WeakMap<object, Map<string, Answer>>()
let pauses = 0

/**
 * Finds out once for each request of the page and each folder. Not for longer, nor for another
 * request: whatever else runs may write new settings at any time.
 */
export function findOnce(folder: string, find: () => Answer): Answer {
  const request = currentRequest()
  if (!request || pauses > 0) return find()
  const answers = known.get(request) ?? new Map<string, Answer>()
  known.set(request, answers)
  const answer = answers.get(folder) ?? find()
  answers.set(folder, answer)
  answer.catch(() => answers.delete(folder))
  return answer
}

/**
 * For work that may check out another branch, which can have settings of its own, or that waits for
 * the user. No request keeps an answer over it, nor gets one to keep before it has ended.
 */
export async function forgetting<Result>(work: () => Promise<Result>): Promise<Result> {
  known = new WeakMap()
  pauses++
  try {
    return await work()
  } finally {
    pauses--
  }
}
