/*
 * Asks an agent's command line which models it can use and remembers the answer for each engine
 * for a while. The output is read as JSON if it looks like it, else as a table, and both ways pass
 * through the same check of provider and id before repeats are dropped. Failures end in an empty
 * list, which is not remembered.
 */
import type { AgentEngineKind } from '../../shared/types/agent'
import type { ConfiguredModel } from '../../shared/types/extensions'
import { isRecord } from '../../shared/values'
import { getVellCliForEngine } from '../agent/find/cli'
import { runVellCli } from '../agent/run/one-shot'
import { isString } from '../base/arguments'

/**
 * Five minutes; the catalogue of built-in models goes by the same limit.
 */
export const MODELS_CACHE_TTL_MS = 300_000
const LIST_TIMEOUT_MS = 20_000
const HEADER_CELLS = ['provider', 'model']

/**
 * Keyed by engine alone: the folder of the call plays no part in finding a remembered list.
 */
const listed = new Map<AgentEngineKind, { at: number; models: ConfiguredModel[] }>()

export function forgetConfiguredModels(engine: AgentEngineKind): void {
  listed.delete(engine)
}

/** What an agent could use right now; nothing when it can't be asked. */
export async function listConfiguredModels(
  engine: AgentEngineKind,
  cwd: string,
): Promise<ConfiguredModel[]> {
  const known = listed.get(engine)
  if (known && Date.now() - known.at < MODELS_CACHE_TTL_MS) return known.models
  if ((await getVellCliForEngine(engine)).failureReason) return []
  const { success, output } = await runVellCli(['--list-models'], cwd, LIST_TIMEOUT_MS, engine)
  if (!success) return []
  const models = parseModelListOutput(output)
  // An empty list may come from output that couldn't be read, so the next call asks again.
  if (models.length > 0) listed.set(engine, { at: Date.now(), models })
  return models
}

/** The agents answer with JSON or with a table, depending on their release. */
export function parseModelListOutput(output: string): ConfiguredModel[] {
  const text = output.trim()
  const models = /^[{[]/.test(text) ? parseModelListJson(text) : []
  // JSON that yields no model is tried as a table too.
  return withoutRepeats(models.length > 0 ? models : parseModelListTable(text))
}

function parseModelListJson(text: string): ConfiguredModel[] {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return []
  }
  // Takes both { models: [...] } and a bare array.
  const entries = isRecord(value) ? value.models : value
  if (!Array.isArray(entries)) return []
  return entries.filter(isRecord).flatMap(({ provider, id }) => toModel(provider, id))
}

function parseModelListTable(text: string): ConfiguredModel[] {
  return text.split('\n').flatMap((line) => {
    // Cells are split at two or more blanks, so a single space stays within a cell. 'acme  big one
    // 200K' gives acme and 'big one'; further columns are ignored. A blank line has no second cell
    // and is dropped by toModel.
    const [provider, id] = line.trim().split(/\s{2,}/)
    const isHeader = [provider, id].every((cell) => HEADER_CELLS.includes(cell ?? ''))
    return isHeader ? [] : toModel(provider, id)
  })
}

/**
 * A list of one or none, so that flatMap leaves out rows without a usable provider or id.
 */
function toModel(provider: unknown, id: unknown): ConfiguredModel[] {
  if (!isString(provider) || !isString(id)) return []
  const model = { provider: provider.trim(), id: id.trim() }
  return model.provider && model.id ? [model] : []
}

function withoutRepeats(models: ConfiguredModel[]): ConfiguredModel[] {
  const seen = new Map<string, ConfiguredModel>()
  for (const model of models) {
    // Encoded as a pair, so 'a' with 'b/c' can't be mistaken for 'a/b' with 'c'.
    const key = JSON.stringify([model.provider, model.id])
    if (!seen.has(key)) seen.set(key, model)
  }
  return [...seen.values()]
}
