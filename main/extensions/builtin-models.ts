/*
 * Reports the providers and models found in an agent's own package and marks the providers that
 * the agent can use now. The agent's script leads to the package's catalogue module, which is
 * dumped in another process and parsed, then joined with the list of configured models. The last
 * catalogue is kept in memory for a limited time. A missing or unreadable catalogue comes back as
 * an error text in the report.
 */
import { realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { agentEngineLabel, DEFAULT_AGENT_ENGINE_LABEL } from '../../shared/agent/engine'
import { t } from '../../shared/i18n'
import type { AgentEngineKind } from '../../shared/types/agent'
import type { BuiltinModelsReport } from '../../shared/types/extensions'
import { describeVellStartFailure, getVellCliForEngine } from '../agent/find/cli'
import { exists } from '../base/exists'
import { type CatalogDump, parseCatalogDump, runCatalogDump } from './catalog-dump'
import {
  forgetConfiguredModels,
  listConfiguredModels,
  MODELS_CACHE_TTL_MS,
} from './configured-models'

const CATALOG_MODULE = ['node_modules', '@brannock', 'vell-ai', 'dist', 'providers', 'all.js']

/**
 * Holds a single catalogue: reading one for another engine or script replaces it.
 */
let stored: { key: string; at: number; catalog: CatalogDump } | null = null

export function forgetBuiltinCatalog(): void {
  stored = null
}

/** The providers and models that ship with an agent, and which of them it can use. */
export async function readBuiltinModelsReport(
  engine: AgentEngineKind,
  cwd: string,
  force = false,
): Promise<BuiltinModelsReport> {
  if (force) {
    forgetBuiltinCatalog()
    forgetConfiguredModels(engine)
  }
  const { script, failureReason } = await getVellCliForEngine(engine)
  if (failureReason) return { error: describeVellStartFailure(failureReason) }
  const catalog = await readCatalog(engine, script)
  if ('error' in catalog) return catalog
  // When the list can't be had, the report still stands, with no provider marked as ready.
  const usable = await listConfiguredModels(engine, cwd).catch(() => [])
  // Readiness is judged by provider, so one usable model marks the whole provider.
  const ready = new Set(usable.map(({ provider }) => provider))
  return {
    engine,
    catalogGeneratedAt: catalog.generatedAt,
    providers: catalog.providers.map(({ id, models }) => ({ id, ready: ready.has(id), models })),
  }
}

async function readCatalog(
  engine: AgentEngineKind,
  script: string,
): Promise<CatalogDump | { error: string }> {
  // A path can't contain a NUL character, so engine and script stay apart in the key.
  const key = `${engine}\0${script}`
  if (stored?.key === key && Date.now() - stored.at < MODELS_CACHE_TTL_MS) return stored.catalog
  const entry = await findCatalogEntry(script)
  if (!entry) {
    const label = agentEngineLabel(engine) ?? DEFAULT_AGENT_ENGINE_LABEL
    return { error: t('builtinModels.errors.noCatalog', { engine: label }) }
  }
  const { success, output } = await runCatalogDump(entry)
  if (!success) return { error: t('builtinModels.errors.readFailed', { detail: output }) }
  const catalog = parseCatalogDump(output)
  if (!catalog) return { error: t('builtinModels.errors.invalid') }
  // Set after a successful parse alone, so a failure is not remembered and the next call tries
  // again.
  stored = { key, at: Date.now(), catalog }
  return catalog
}

/** The agent's own module of providers, above its script. */
async function findCatalogEntry(script: string): Promise<string | null> {
  // Package managers put a link to the script on the search path.
  const file = await realpath(script).catch(() => script)
  // For /a/b/dist/cli.js the folders tried are /a/b/dist, /a/b, /a and /, so the nearest module
  // wins.
  for (let folder = dirname(file); ; folder = dirname(folder)) {
    const entry = join(folder, ...CATALOG_MODULE)
    if (await exists(entry)) return entry
    // The root is its own parent, which ends the walk once the root has been tried too.
    if (folder === dirname(folder)) return null
  }
}
