export interface Model {
  provider: string
  id: string
  name: string
  reasoning: boolean
  contextWindow: number
  maxTokens: number
  /** Milliseconds between two words. */
  pace: number
}

/** No language model stands behind these: they differ in how fast they write. */
export const MODELS: Model[] = [
  { id: 'steady', name: 'Practice (steady)', pace: 18 },
  { id: 'swift', name: 'Practice (swift)', pace: 0 },
  { id: 'slow', name: 'Practice (slow)', pace: 120 },
].map((model) => ({
  provider: 'practice',
  reasoning: true,
  contextWindow: 64_000,
  maxTokens: 8_000,
  ...model,
}))

export const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max']

export function findModel(provider: string | undefined, id: string | undefined): Model | undefined {
  return MODELS.find((model) => model.id === id && (!provider || model.provider === provider))
}

export function after<T>(list: T[], current: T): T {
  return list[(list.indexOf(current) + 1) % list.length] as T
}
