import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'yaml'
import { agentHome, type Engine } from './session-folder'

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

const practice = (provider: string, model: Pick<Model, 'id' | 'name' | 'pace'>): Model => ({
  provider,
  reasoning: true,
  contextWindow: 64_000,
  maxTokens: 8_000,
  ...model,
})

/** No language model stands behind these: they differ in how fast they write. */
const LOCAL_MODELS = [
  { id: 'steady', name: 'Practice (steady)', pace: 18 },
  { id: 'swift', name: 'Practice (swift)', pace: 0 },
  { id: 'slow', name: 'Practice (slow)', pace: 120 },
].map((model) => practice('practice', model))

/** Wants a key, as real providers do; any will do. */
const CLOUD_MODELS = [practice('practice-cloud', { id: 'distant', name: 'Distant', pace: 40 })]
const CLOUD_KEY = 'PRACTICE_CLOUD_KEY'

export const BUILTIN_MODELS = [...LOCAL_MODELS, ...CLOUD_MODELS]

/** The models that the user has added. As in any agent, a file that can't be read adds none. */
function customModels(engine: Engine): Model[] {
  const names = engine === 'qor' ? ['models.yml', 'models.yaml', 'models.json'] : ['models.json']
  const path = names.map((name) => join(agentHome(engine), name)).find((file) => existsSync(file))
  try {
    const { providers } = parse(readFileSync(path!, 'utf8'), { logLevel: 'error' })
    return Object.entries<{ models?: Partial<Model>[] }>(providers).flatMap(([provider, entry]) =>
      (entry.models ?? []).map(({ id = '', name = id, ...model }) => ({
        ...practice(provider, { id, name, pace: 18 }),
        ...model,
      })),
    )
  } catch {
    return []
  }
}

let engineModels: Model[] | undefined

/** What can be used, settled at the start. */
export function availableModels(engine: Engine): Model[] {
  engineModels ??= [
    ...LOCAL_MODELS,
    ...(process.env[CLOUD_KEY] ? CLOUD_MODELS : []),
    ...customModels(engine),
  ]
  return engineModels
}

export const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max']

export function findModel(
  engine: Engine,
  provider: string | undefined,
  id: string | undefined,
): Model | undefined {
  return availableModels(engine).find(
    (model) => model.id === id && (!provider || model.provider === provider),
  )
}

export function after<T>(list: T[], current: T): T {
  return list[(list.indexOf(current) + 1) % list.length] as T
}
