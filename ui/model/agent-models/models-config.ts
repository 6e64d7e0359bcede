import type { ModelConfig, ModelsConfig, ProviderConfig } from '../../../shared/types/extensions'
import { isRecord } from '../../../shared/values'
import { t } from '../../i18n'

const NUMERIC_MODEL_FIELDS = ['contextWindow', 'maxTokens'] as const
const OLLAMA_CLOUD_ORIGIN = 'https://ollama.com'

/** The models of a provider as the file has it: written by hand, it may hold anything. */
export function modelsOf(provider: unknown): Partial<ModelConfig>[] {
  const models = isRecord(provider) ? provider.models : undefined
  return Array.isArray(models) ? models.map((model) => (isRecord(model) ? model : {})) : []
}

/** Why the file can't be written so; nothing when it can. */
export function validateModelsConfig({ providers }: ModelsConfig): string[] {
  return Object.entries(providers).flatMap(([key, provider]) => {
    const problems = key.trim() ? [] : [t('errors.models.providerKeyEmpty')]
    const seen = new Set<string>()
    for (const model of modelsOf(provider)) {
      const id = typeof model.id === 'string' ? model.id.trim() : ''
      if (!id) {
        problems.push(t('errors.models.modelMissingId', { key }))
        continue
      }
      if (seen.has(id)) problems.push(t('errors.models.duplicateModelId', { key, id }))
      seen.add(id)
      for (const field of NUMERIC_MODEL_FIELDS) {
        if (model[field] === undefined || Number.isFinite(model[field])) continue
        problems.push(t('errors.models.fieldNotFiniteNumber', { key, id, field }))
      }
    }
    return problems
  })
}

/** The edited providers with everything that the editor doesn't show of the file as it was read. */
export function mergeModelsConfig(stored: ModelsConfig, edited: ModelsConfig): ModelsConfig {
  const providers = Object.entries(edited.providers).map(([key, provider]) => {
    const known = Object.hasOwn(stored.providers, key) ? stored.providers[key] : undefined
    const models = (provider.models ?? []).map((model) => mergeModel(known, model))
    return [key, { ...known, ...provider, models }]
  })
  return normalizeModelsConfigForVell({ ...stored, providers: Object.fromEntries(providers) })
}

function mergeModel(provider: ProviderConfig | undefined, edited: ModelConfig): ModelConfig {
  const merged = { ...modelsOf(provider).find(({ id }) => id === edited.id), ...edited }
  // The editor shows these: one that is missing was emptied.
  for (const field of NUMERIC_MODEL_FIELDS) if (edited[field] === undefined) delete merged[field]
  return merged
}

/** Answers the same record when the agent takes it as it is. */
function normalizeModelsConfigForVell(config: ModelsConfig): ModelsConfig {
  const entries = Object.entries(config.providers)
  if (!entries.some(([, provider]) => shouldEnableOllamaCloudReasoningEffort(provider))) {
    return config
  }
  const providers = entries.map(([key, provider]) => [
    key,
    shouldEnableOllamaCloudReasoningEffort(provider)
      ? { ...provider, compat: { ...provider.compat, supportsReasoningEffort: true } }
      : provider,
  ])
  return { ...config, providers: Object.fromEntries(providers) }
}

function shouldEnableOllamaCloudReasoningEffort(provider: ProviderConfig): boolean {
  return (
    isOllamaCloudProvider(provider) &&
    provider.compat?.supportsReasoningEffort !== true &&
    modelsOf(provider).some(({ reasoning }) => reasoning === true)
  )
}

function isOllamaCloudProvider({ baseUrl, api }: ProviderConfig): boolean {
  if (typeof baseUrl !== 'string' || api !== 'openai-completions') return false
  return [OLLAMA_CLOUD_ORIGIN, `${OLLAMA_CLOUD_ORIGIN}/v1`].includes(baseUrl.replace(/\/+$/, ''))
}
