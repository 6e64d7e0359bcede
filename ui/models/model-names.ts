import type { ModelsConfig } from '../../shared/types/extensions'

/** The name that the user gave a model in the models file, else its id. */
export function modelDisplayName(modelId: string, customModels: ModelsConfig | null): string {
  for (const { models = [] } of Object.values(customModels?.providers ?? {})) {
    const named = models.find(({ id }) => id === modelId)
    if (named) return named.name?.trim() ? named.name : modelId
  }
  return modelId
}
