/*
 * Gets the catalogue out of an agent's module by running a small script in a child process and
 * reading the JSON that it prints. Running and parsing are separate steps: the first yields raw
 * output or a text that says what went wrong, the second turns output into checked, sorted
 * records. The parser trusts no field, since the values come from a module whose shape may vary.
 */
import type { BuiltinModel } from '../../shared/types/extensions'
import { isRecord, messageOf } from '../../shared/values'
import { isString } from '../base/arguments'
import { runProcess } from '../base/run-process'

const DUMP_TIMEOUT_MS = 20_000
/**
 * 33,554,432 bytes. Output beyond it counts as a failure, since JSON that was cut off can't be
 * parsed.
 */
const MAX_DUMP_BYTES = 32 * 1024 * 1024

/** Runs in a process of its own, since the module is the agent's and not ours. */
const CATALOG_DUMP_SCRIPT = `
import { pathToFileURL } from 'node:url'
const catalog = await import(pathToFileURL(process.argv[1]).href)
const numberOrNull = (value) => (typeof value === 'number' ? value : null)
const providers = []
for (const id of catalog.getBuiltinProviders()) {
  const models = await catalog.getBuiltinModels(id)
  providers.push({
    id,
    models: (Array.isArray(models) ? models : []).map((model) => ({
      id: model.id,
      name: model.name ?? model.id,
      contextWindow: numberOrNull(model.contextWindow),
      maxTokens: numberOrNull(model.maxTokens),
      reasoning: model.reasoning === true,
      images: Array.isArray(model.input) && model.input.includes('image'),
    })),
  })
}
const generatedAt = numberOrNull(catalog.getBuiltinModelDataGeneratedAt?.())
console.log(JSON.stringify({ generatedAt, providers }))
`

export interface CatalogDump {
  generatedAt: number | null
  providers: { id: string; models: BuiltinModel[] }[]
}

/**
 * Failures are returned and not thrown; output then holds the text to show in place of the
 * catalogue.
 */
export async function runCatalogDump(entry: string): Promise<{ success: boolean; output: string }> {
  try {
    // With --eval there is no script file in the arguments, so entry arrives in the script as
    // process.argv[1].
    const args = ['--input-type=module', '--eval', CATALOG_DUMP_SCRIPT, entry]
    // In Electron, process.execPath is the app's own binary; ELECTRON_RUN_AS_NODE makes it behave
    // as plain Node instead of opening the app.
    const { code, signal, stdout, stderr, timedOut, truncated } = await runProcess(
      process.execPath,
      args,
      {
        env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
        timeoutMs: DUMP_TIMEOUT_MS,
        maxOutputBytes: MAX_DUMP_BYTES,
      },
    )
    if (code === 0 && !truncated) return { success: true, output: stdout }
    let problem = `Exit code ${code}`
    // A run that was cut short may also carry a signal, so the more telling causes are tested
    // first.
    if (timedOut) problem = `No answer within ${DUMP_TIMEOUT_MS} ms`
    else if (truncated) problem = `More than ${MAX_DUMP_BYTES} bytes of output`
    else if (signal) problem = `Ended by ${signal}`
    // After a truncation the output itself is left out, or the message could be megabytes long.
    const texts = truncated ? [problem] : [stderr, stdout, problem]
    return { success: false, output: texts.filter(Boolean).join('\n').trim() }
  } catch (error) {
    return { success: false, output: messageOf(error) }
  }
}

/** Undefined for an output that is no catalogue. */
export function parseCatalogDump(output: string): CatalogDump | undefined {
  let dump: unknown
  try {
    dump = JSON.parse(output)
  } catch {
    // Also reached when the module prints something of its own around the JSON.
    return undefined
  }
  if (!isRecord(dump) || !Array.isArray(dump.providers)) return undefined
  return {
    generatedAt: Number.isFinite(dump.generatedAt) ? (dump.generatedAt as number) : null,
    providers: identified(dump.providers).map(({ id, models }) => ({
      id,
      models: identified(models).map(toBuiltinModel),
    })),
  }
}

/** The records that have an id, the first of each, in the order of their ids. */
function identified(values: unknown): (Record<string, unknown> & { id: string })[] {
  const byId = new Map<string, Record<string, unknown> & { id: string }>()
  for (const value of Array.isArray(values) ? values : []) {
    const id = isRecord(value) && isString(value.id) ? value.id.trim() : ''
    // The trimmed id is spread last, so it replaces the raw one. From ' b', 'a' and 'b' come a and
    // b, with b taken from the first record.
    if (id && !byId.has(id)) byId.set(id, { ...value, id })
  }
  return [...byId.values()].sort((a, b) => a.id.localeCompare(b.id))
}

function toBuiltinModel(model: Record<string, unknown> & { id: string }): BuiltinModel {
  const { id, name, contextWindow, maxTokens, reasoning, images } = model
  return {
    id,
    name: (isString(name) && name.trim()) || id,
    contextWindow: finiteOrNull(contextWindow),
    maxTokens: finiteOrNull(maxTokens),
    reasoning: reasoning === true,
    images: images === true,
  }
}

function finiteOrNull(value: unknown): number | null {
  // Zero and negative limits count as unknown: 0 becomes null, 200000 stays.
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null
}
