import type { ModelsConfig, ProviderKeySummary } from '../../shared/types/extensions'
import { isRecord } from '../../shared/values'
import { isString } from '../base/arguments'

type KeyState = Pick<ProviderKeySummary, 'keyState' | 'envVar'>

/** A key may begin with "$" as well: only what can be a variable's name is ever shown. */
const ENV_VARIABLE = /^\$([A-Za-z_]\w*)$/

/** Where a provider's key comes from, without the key. */
export function classifyProviderKey(apiKey: unknown, env: NodeJS.ProcessEnv): KeyState {
  if (!isString(apiKey) || !apiKey.trim()) return { keyState: 'none' }
  const envVar = ENV_VARIABLE.exec(apiKey)?.[1]
  if (envVar) return { keyState: env[envVar] ? 'env-set' : 'env-missing', envVar }
  return { keyState: apiKey.startsWith('!') ? 'shell' : 'literal' }
}

export const summarizeProviders = (
  { providers }: ModelsConfig,
  env: NodeJS.ProcessEnv,
): ProviderKeySummary[] =>
  Object.entries(providers as Record<string, unknown>).map(([name, value]) => {
    const provider = isRecord(value) ? value : {}
    const modelCount = Array.isArray(provider.models) ? provider.models.length : 0
    return { name, modelCount, ...classifyProviderKey(provider.apiKey, env) }
  })
