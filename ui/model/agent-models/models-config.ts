import type { ModelConfig, ModelsConfig, ProviderConfig } from '../../../shared/types/extensions'
import { isRecord } from '../../../shared/values'
import { t } from '../../i18n'
import { generateId } from '../../ids'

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

/** A provider as the editor shows it. */
export interface CustomProviderRow {
  /** Stays while everything else is edited. */
  id: string
  /** The provider of the file that the row was read from. */
  origin?: string
  key: string
  baseUrl: string
  api: string
  apiKey: string
  compat?: Record<string, unknown>
  models: ModelConfig[]
}

const TEXT_FIELDS = ['baseUrl', 'api', 'apiKey'] as const
const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

export const configToRows = ({ providers }: ModelsConfig): CustomProviderRow[] =>
  Object.entries(providers as Record<string, unknown>).map(([key, value]) => {
    const provider = isRecord(value) ? value : {}
    return {
      id: generateId(),
      origin: key,
      key,
      baseUrl: textOf(provider.baseUrl),
      api: textOf(provider.api),
      apiKey: textOf(provider.apiKey),
      ...(isRecord(provider.compat) && { compat: provider.compat }),
      models: modelsOf(provider).map((model) => ({ ...model, id: textOf(model.id) })),
    }
  })

const withoutIds = (rows: CustomProviderRow[]) =>
  JSON.stringify(rows.map((row) => ({ ...row, id: undefined })))

export const rowsDiffer = (file: ModelsConfig, rows: CustomProviderRow[]): boolean =>
  withoutIds(rows) !== withoutIds(configToRows(file))

const storedProvider = ({ providers }: ModelsConfig, origin: string | undefined): unknown =>
  origin !== undefined && Object.hasOwn(providers, origin) ? providers[origin] : undefined

/** Models that the file holds in another form are not shown, and a list would replace them. */
export const hiddenModelsProblems = (basis: ModelsConfig, rows: CustomProviderRow[]): string[] =>
  rows.flatMap(({ origin, key, models }) => {
    const stored = storedProvider(basis, origin)
    const hasHidden =
      isRecord(stored) && isRecord(stored.models) && Object.keys(stored.models).length > 0
    return hasHidden && models.length > 0 ? [t('errors.models.modelsNotList', { key })] : []
  })

/**
 * The file with the edited providers in the place of its own. What the editor doesn't show of a
 * provider or a model stays, also under a new name; nobody else's ever gets in.
 */
export function rowsToConfig(basis: ModelsConfig, rows: CustomProviderRow[]): ModelsConfig {
  const providers = rows.map(({ origin, key, compat, models, ...texts }) => {
    const stored = storedProvider(basis, origin)
    const provider: ProviderConfig = isRecord(stored) ? { ...stored } : {}
    for (const field of TEXT_FIELDS) {
      if (texts[field]) provider[field] = texts[field]
      // What was no text was never shown, so nobody has emptied it.
      else if (textOf(provider[field])) delete provider[field]
    }
    if (compat) provider.compat = compat
    if (stored === undefined || models.length > 0 || Array.isArray(provider.models)) {
      provider.models = models
    }
    const isLeftBlank = !isRecord(stored) && Object.keys(provider).length === 0
    return [key.trim(), isLeftBlank ? stored : provider]
  })
  return normalizeModelsConfigForVell({ ...basis, providers: Object.fromEntries(providers) })
}

/** The modalities of a model, with or without images; all take text. */
export function withImageInput(input: string[] | undefined, enabled: boolean): string[] {
  const others = (Array.isArray(input) ? input : []).filter((kind) => kind !== 'image')
  const kinds = others.includes('text') ? others : ['text', ...others]
  return enabled ? [...kinds, 'image'] : kinds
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
    isRecord(provider) &&
    isOllamaCloudProvider(provider) &&
    provider.compat?.supportsReasoningEffort !== true &&
    modelsOf(provider).some(({ reasoning }) => reasoning === true)
  )
}

function isOllamaCloudProvider({ baseUrl, api }: ProviderConfig): boolean {
  if (typeof baseUrl !== 'string' || api !== 'openai-completions') return false
  return [OLLAMA_CLOUD_ORIGIN, `${OLLAMA_CLOUD_ORIGIN}/v1`].includes(baseUrl.replace(/\/+$/, ''))
}
