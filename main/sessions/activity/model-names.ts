import { readFile } from 'node:fs/promises'
import { isRecord } from '../../../shared/values'
import { findConfiguredEngineKind } from '../../agent/find/cli'
import { isString } from '../../base/arguments'
import { parseModelsFile, resolveModelsFile } from '../../extensions/models-file'

const modelsFileOf = (path: string) =>
  ({ file: path, format: /\.ya?ml$/.test(path) ? 'yaml' : 'json' }) as const

const configuredModelsFile = async () =>
  resolveModelsFile(
    await findConfiguredEngineKind(),
    process.env.HOME ?? process.env.USERPROFILE ?? '',
  )

/** The names that the user's models file gives to model ids; none when it can't be read. */
export async function readModelNames(modelsPath?: string): Promise<[id: string, name: string][]> {
  const { file, format } = modelsPath ? modelsFileOf(modelsPath) : await configuredModelsFile()
  let config: unknown
  try {
    config = parseModelsFile(await readFile(file, 'utf8'), format)
  } catch {
    return []
  }
  if (!isRecord(config) || !isRecord(config.providers)) return []
  return Object.values(config.providers)
    .flatMap((provider) =>
      isRecord(provider) && Array.isArray(provider.models) ? provider.models : [],
    )
    .flatMap((model) =>
      isRecord(model) && isString(model.id) && isString(model.name) && model.name
        ? [[model.id, model.name]]
        : [],
    )
}
