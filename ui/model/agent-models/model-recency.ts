import type { AgentModelRef } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'

const MODEL_RECENCY_STORAGE_KEY = 'vell-desktop.model-recency'

/** When each model was last chosen. */
export type ModelRecency = Record<string, number>

const modelRecencyKey = ({ provider, id }: AgentModelRef) => `${provider}/${id}`

export function readModelRecency(): ModelRecency {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(MODEL_RECENCY_STORAGE_KEY) ?? '{}')
    if (!isRecord(stored)) return {}
    return Object.fromEntries(
      Object.entries(stored).filter((entry): entry is [string, number] =>
        Number.isFinite(entry[1]),
      ),
    )
  } catch {
    return {}
  }
}

export function recordModelUse(model: AgentModelRef, now = Date.now()): ModelRecency {
  const recency = { ...readModelRecency(), [modelRecencyKey(model)]: now }
  try {
    localStorage.setItem(MODEL_RECENCY_STORAGE_KEY, JSON.stringify(recency))
  } catch {
    // The order then lasts as long as the page.
  }
  return recency
}

export function sortModelsByRecency<Model extends AgentModelRef>(
  models: Model[],
  recency: ModelRecency,
): Model[] {
  const lastUse = (model: Model) => recency[modelRecencyKey(model)] ?? Number.NEGATIVE_INFINITY
  return models.toSorted((a, b) => {
    const [first, second] = [lastUse(a), lastUse(b)]
    return first === second ? 0 : second - first
  })
}
