import { join } from 'node:path'
import { t } from '../../../shared/i18n'
import type { CliRunResult } from '../../../shared/types/agent'
import type { InstalledPackage } from '../../../shared/types/extensions'
import { isRecord, parseRecord } from '../../../shared/values'
import { runVellCli } from '../../agent/run/one-shot'
import { isString } from '../../base/arguments'
import { readJsonRecord } from '../../base/outside-file'
import { findPackageUpdates, type UpdateCandidate } from './registry'
import { qorNpmName, qorRegistryQuery, type RegistryQuery } from './sources'

const LIST_TIMEOUT_MS = 30_000
export const INSTALL_TIMEOUT_MS = 120_000
export const UPDATE_TIMEOUT_MS = 120_000
export const UPDATE_ALL_TIMEOUT_MS = 300_000
const QOR_MISSING_BUN_MARKER = 'Executable not found in $PATH: "bun"'

interface QorNpmPlugin {
  name: string
  version: string | null
  enabled: boolean
  /** Null where the plugin has no features to choose. */
  enabledFeatures: string[] | null
}

interface QorNpmTarget {
  plugin: QorNpmPlugin
  query: RegistryQuery | null
}

class QorPluginListError extends Error {
  constructor(readonly detail: string) {
    super(`qor plugin list failed: ${detail}`)
  }
}

const qorPluginsDir = (home: string) => join(home, '.qor', 'plugins')

const textOf = (value: unknown): string | null => (isString(value) && value ? value : null)

/** The agent may log before and after what it was asked for. */
function parseListJson(output: string): Record<string, unknown> {
  return (
    parseRecord(output) ??
    parseRecord(output.slice(output.indexOf('{'), output.lastIndexOf('}') + 1)) ??
    {}
  )
}

async function listPlugins(cwd: string): Promise<Record<string, unknown>> {
  const args = ['plugin', 'list', '--json']
  const { success, output } = await runVellCli(args, cwd, LIST_TIMEOUT_MS, 'qor')
  if (!success) throw new QorPluginListError(output.trim())
  return parseListJson(output)
}

/** What each plugin was installed from, by its name. */
async function readSpecs(home: string): Promise<Record<string, unknown>> {
  const { dependencies } = await readJsonRecord(join(qorPluginsDir(home), 'package.json'))
  return isRecord(dependencies) ? dependencies : {}
}

function qorPluginEntry(entry: unknown, home: string): InstalledPackage[] {
  if (!isRecord(entry)) return []
  const name = textOf(entry.name) ?? textOf(entry.id)
  if (!name) return []
  const path = textOf(entry.path) ?? qorPluginsDir(home)
  return [{ name, source: name, type: 'package', version: textOf(entry.version), path }]
}

export async function listQorPackages(cwd: string, home: string): Promise<InstalledPackage[]> {
  const [lists, specs] = await Promise.all([listPlugins(cwd), readSpecs(home)])
  return Object.entries(lists).flatMap(([origin, entries]) =>
    (Array.isArray(entries) ? entries : [])
      .flatMap((entry) => qorPluginEntry(entry, home))
      .map((plugin) => {
        const npmName = origin === 'npm' && qorNpmName(plugin.name, specs[plugin.name])
        return npmName ? { ...plugin, npmName } : plugin
      }),
  )
}

function parseQorNpmPlugins(npm: unknown): QorNpmPlugin[] {
  return (Array.isArray(npm) ? npm : []).flatMap((row) => {
    const name = isRecord(row) && textOf(row.name)
    if (!name) return []
    const features = row.enabledFeatures
    return {
      name,
      version: textOf(row.version),
      enabled: row.enabled !== false,
      enabledFeatures: Array.isArray(features) ? features.filter(isString) : null,
    }
  })
}

async function readQorNpmTargets(cwd: string, home: string): Promise<QorNpmTarget[]> {
  const { npm } = await listPlugins(cwd)
  const specs = await readSpecs(home)
  return parseQorNpmPlugins(npm).map((plugin) => ({
    plugin,
    query: qorRegistryQuery(plugin.name, specs[plugin.name]),
  }))
}

const toCandidates = (targets: QorNpmTarget[]): UpdateCandidate[] =>
  targets.flatMap(({ plugin: { name, version }, query }) =>
    query && version ? { source: name, query, installedVersion: version } : [],
  )

export const qorUpdateCandidates = async (cwd: string, home: string): Promise<UpdateCandidate[]> =>
  toCandidates(await readQorNpmTargets(cwd, home))

/** Runs a change and says what to do about the failure that most people meet. */
export async function changeQorPlugins(
  args: string[],
  cwd: string,
  timeoutMs = UPDATE_TIMEOUT_MS,
): Promise<CliRunResult> {
  const result = await runVellCli(args, cwd, timeoutMs, 'qor', { isChange: true })
  const lacksBun = !result.success && result.output.includes(QOR_MISSING_BUN_MARKER)
  return lacksBun ? { success: false, output: t('errors.packages.missingBun') } : result
}

const combineResults = (results: CliRunResult[]): CliRunResult => ({
  success: results.every(({ success }) => success),
  output: results
    .map(({ output }) => output.trim())
    .filter(Boolean)
    .join('\n\n'),
})

async function withQorNpmTargets(
  cwd: string,
  home: string,
  change: (targets: QorNpmTarget[]) => Promise<CliRunResult>,
): Promise<CliRunResult> {
  let targets: QorNpmTarget[]
  try {
    targets = await readQorNpmTargets(cwd, home)
  } catch (error) {
    if (!(error instanceof QorPluginListError)) throw error
    const { detail } = error
    return { success: false, output: t('errors.packages.listFailed', { detail }) }
  }
  return change(targets)
}

/** With the features that were chosen, since an installation without them takes the defaults. */
function qorUpdateInstallSpec(
  { specPrefix, name, tag }: RegistryQuery,
  features: string[] | null,
): string {
  return `${specPrefix}${name}@${tag}${features ? `[${features.join(',')}]` : ''}`
}

async function updateQorNpmPlugin(
  { name, enabled, enabledFeatures }: QorNpmPlugin,
  query: RegistryQuery,
  cwd: string,
): Promise<CliRunResult> {
  const spec = qorUpdateInstallSpec(query, enabledFeatures)
  const installed = await changeQorPlugins(['install', spec], cwd)
  if (!installed.success || enabled) return installed
  // The installation has enabled it.
  return combineResults([installed, await changeQorPlugins(['plugin', 'disable', name], cwd)])
}

export const updateQorPlugin = (spec: string, cwd: string, home: string): Promise<CliRunResult> =>
  withQorNpmTargets(cwd, home, async (targets) => {
    const target = targets.find(({ plugin }) => plugin.name === spec)
    if (!target) return changeQorPlugins(['plugin', 'upgrade', spec], cwd)
    if (target.query) return updateQorNpmPlugin(target.plugin, target.query, cwd)
    return { success: false, output: t('errors.packages.pinnedOrNotFromNpm', { spec }) }
  })

export const updateAllQorPlugins = (cwd: string, home: string): Promise<CliRunResult> =>
  withQorNpmTargets(cwd, home, async (targets) => {
    const updates = await findPackageUpdates(toCandidates(targets))
    const outdated = new Set(updates.map(({ source }) => source))
    const results = [await changeQorPlugins(['plugin', 'upgrade'], cwd, UPDATE_ALL_TIMEOUT_MS)]
    for (const { plugin, query } of targets) {
      if (query && outdated.has(plugin.name)) {
        results.push(await updateQorNpmPlugin(plugin, query, cwd))
      }
    }
    return combineResults(results)
  })
