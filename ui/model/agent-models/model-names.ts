import type { ModelsConfig } from '../../../shared/types/extensions'
import { modelsOf } from './models-config'

/** The name that the user gave a model in the models file, else its id. */
export function modelDisplayName(modelId: string, customModels: ModelsConfig | null): string {
  for (const provider of Object.values(customModels?.providers ?? {})) {
    for (const { id, name } of modelsOf(provider)) {
      if (id === modelId && typeof name === 'string' && name.trim()) return name
    }
  }
  return modelId
}
