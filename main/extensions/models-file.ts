/*
 * Finds, reads and writes the file in which an agent keeps its model providers, as JSON or YAML
 * depending on the engine and on the files present. Reading returns either a config or a described
 * failure together with the raw text. Writing edits the present text, parses the result again and
 * compares it with the wanted config before the disk is touched. Both resolve the location afresh,
 * and both use the same parser, so what was written is judged as it will be read.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { parse } from 'yaml'
import { type Translate, t, tEnglish } from '../../shared/i18n'
import type { AgentEngineKind } from '../../shared/types/agent'
import type {
  ModelsConfig,
  ModelsFileInfo,
  ModelsReadFailure,
  ModelsReadResult,
} from '../../shared/types/extensions'
import { isRecord, messageOf, parseJson } from '../../shared/values'
import { homeOf } from '../agent/find/probes'
import { exists, isMissing } from '../base/exists'
import { writeStoreFile } from '../base/store-file'
import { writeUserFile } from '../base/user-file'
import { type ModelsFormat, rewrite } from './models-text/rewrite'

interface ModelsFileLocation {
  dir: string
  /** Full path. */
  file: string
  name: string
  format: ModelsFormat
}

/**
 * In order of precedence: when several exist, the first one found is used and the others are
 * ignored.
 */
const QOR_FILES = ['models.yml', 'models.yaml', 'models.json']
/** It may hold keys. */
const NEW_FILE_MODE = 0o600

async function qorFileIn(dir: string): Promise<string> {
  for (const name of QOR_FILES) if (await exists(join(dir, name))) return name
  // With no file yet, this is the name that a first write will create.
  return 'models.yml'
}

export async function resolveModelsFile(
  engine: AgentEngineKind,
  home: string,
): Promise<ModelsFileLocation> {
  const dir = join(home, engine === 'qor' ? '.qor' : '.vell', 'agent')
  const name = engine === 'qor' ? await qorFileIn(dir) : 'models.json'
  // The format follows from the name alone, so models.json is treated as JSON for either engine.
  return { dir, file: join(dir, name), name, format: name.endsWith('.json') ? 'json' : 'yaml' }
}

/** Asked for each read and write: the user may make or rename the file meanwhile. */
const modelsFileLocation = (engine: AgentEngineKind) => resolveModelsFile(engine, homeOf(process))

/**
 * Checks no deeper than the providers map; the entries in it may still have any shape.
 */
export function isModelsConfig(value: unknown): value is ModelsConfig {
  return isRecord(value) && isRecord(value.providers)
}

/** Fails for a text that is neither; what it holds is for the caller to judge. */
export function parseModelsFile(text: string, format: ModelsFormat): unknown {
  if (format === 'json') return parseJson(text)
  // The parser's warnings quote the file, keys included.
  const value: unknown = parse(text, { logLevel: 'error' })
  // YAML gives null for an empty text or one with nothing but comments, and also for a
  // 'providers:' with nothing below it. Both count as a config without providers and not as a
  // broken file.
  if (value === null) return { providers: {} }
  return isRecord(value) && value.providers === null ? { ...value, providers: {} } : value
}

/**
 * Problems with the file come back as a failure and not as an exception. The raw text goes with
 * it, except when the file couldn't be read and there is none.
 */
export async function readModelsConfigFile(engine: AgentEngineKind): Promise<ModelsReadResult> {
  const { file, name, format } = await modelsFileLocation(engine)
  const location: ModelsFileInfo = { engine, file, name }
  const fail = (failure: ModelsReadFailure, raw: string): ModelsReadResult => ({
    error: describeModelsReadFailure(name, failure),
    failure,
    raw,
    location,
  })
  let raw: string
  try {
    raw = await readFile(file, 'utf8')
  } catch (error) {
    // No file is a normal state: the agent simply has no providers of its own yet.
    if (isMissing(error)) return { config: { providers: {} }, location }
    return fail({ kind: 'unreadable', detail: messageOf(error) }, '')
  }
  try {
    const config = parseModelsFile(raw, format)
    // The text parsed, but has no providers map; that is kept apart from a syntax error, which
    // lands in the catch below.
    return isModelsConfig(config) ? { config, location } : fail({ kind: 'missing-providers' }, raw)
  } catch (error) {
    return fail({ kind: 'invalid-syntax', format, detail: messageOf(error) }, raw)
  }
}

export async function writeModelsConfigFile(
  config: ModelsConfig,
  engine: AgentEngineKind,
): Promise<void> {
  const { file, name, format } = await modelsFileLocation(engine)
  // Null stands for no file and an empty string for an empty one; the choice of writer below
  // depends on the difference. Any other read error must stop the write, or a file that exists
  // would be taken for a new one.
  const before = await readFile(file, 'utf8').catch((error) => {
    if (isMissing(error)) return null
    throw error
  })
  const text = rewrite(before ?? '', format, config)
  // Proves that the edited text means exactly the wanted config. If it doesn't, this throws before
  // either writer runs, and the file stays as it was.
  if (!isDeepStrictEqual(parseModelsFile(text, format), config)) {
    throw new Error(t('models.writeFailure.wouldChangeOthers', { file: name }))
  }
  // The mode, read and write for the owner alone, is given just for a file that is made here.
  if (before === null) await writeStoreFile(file, text, { mode: NEW_FILE_MODE })
  else await writeUserFile(file, text)
}

/**
 * The translator is a parameter so that the same texts serve the interface and the English
 * reports.
 */
function describeModelsReadFailure(
  file: string,
  failure: ModelsReadFailure,
  translate: Translate = t,
): string {
  switch (failure.kind) {
    case 'unreadable':
      return translate('models.readFailure.unreadable', { file, detail: failure.detail })
    case 'missing-providers':
      return translate('models.readFailure.missingProviders', { file })
    case 'invalid-syntax': {
      const { format, detail } = failure
      const key = format === 'json' ? 'invalidJson' : 'invalidYaml'
      return translate(`models.readFailure.${key}`, { file, detail })
    }
  }
}

/** For reports, in English and without what a parser quotes from the file, which may be a key. */
export function reportModelsReadFailure(file: string, failure: ModelsReadFailure): string {
  // The other kinds carry nothing from a parser: one has no detail, and the other's comes from a
  // read that failed before there was text to quote.
  if (failure.kind !== 'invalid-syntax') return describeModelsReadFailure(file, failure, tEnglish)
  return failure.format === 'json'
    ? tEnglish('models.readFailure.invalidJsonNoDetail', { file })
    : tEnglish('models.readFailure.invalidYamlNoDetail', { file })
}
