import { existsSync, statSync } from 'node:fs'
import { type Translate, t } from '../../shared/i18n'
import type { AgentEngineKind, VellInstallation } from '../../shared/types/agent'
import { appLog } from '../base/app-log'
import {
  describeVellResolutionFailure,
  type EngineSetting,
  normalizeOverride,
  resolveVellBinary,
  type VellResolution,
} from './executable'
import { appRuntimeNode, findNode } from './node-runtime'
import { askAhead, homeOf, RESOLUTION_DEPS, type ResolutionProbes } from './probes'
import { describeResolution } from './resolution-report'

export type VellStartFailure =
  { kind: 'vell-not-found'; resolution: VellResolution } | { kind: 'node-not-found'; node: string }

/** What it takes to run an agent. */
export interface VellCli {
  kind: AgentEngineKind
  script: string
  node: string
  /** Run `node` with the script as its first argument. */
  useNode: boolean
  /** The script is a Windows shim that only cmd.exe can run. */
  needsShell: boolean
  found: boolean
  nodeFound: boolean
  /** `node` is this application's executable, which needs a switch to serve as Node. */
  appAsNode: boolean
  failureReason: VellStartFailure | null
}

const INSTALLATION_CACHE_TTL_MS = 30_000
/** A search may hold everything up for seconds, so that starts in a row share one in vain. */
const FAILED_SEARCH_TTL_MS = 5_000
const NODE_NOT_FOUND_NAME = process.platform === 'win32' ? 'node.exe' : 'node'

let configuredOverride: string | null = null
let configuredEngine: EngineSetting = 'auto'
let configuredResolution: VellResolution | undefined
let searchedAt = 0
const engineResolutions = new Map<AgentEngineKind, VellResolution>()
let node: string | null | undefined
let installations: { at: number; rows: VellInstallation[] } | undefined

function forgetSearches(): void {
  configuredResolution = undefined
  engineResolutions.clear()
  node = undefined
}

/** Applies the settings of the agent's path and engine; the next use searches when they changed. */
export function setVellExecutableOverride(
  path: string | null | undefined,
  engine: EngineSetting = 'auto',
): void {
  const override = normalizeOverride(path, homeOf(process))
  const unchanged = override === configuredOverride && engine === configuredEngine
  if (unchanged && configuredResolution) return
  configuredOverride = override
  configuredEngine = engine
  forgetSearches()
}

export function resetVellResolution(): void {
  forgetSearches()
  installations = undefined
}

function getNodeBinary(): string | null {
  if (node === undefined) node = findNode()
  return node
}

const searchConfigured = (probes: ResolutionProbes) =>
  resolveVellBinary(probes, configuredOverride, configuredEngine)

/** Does the slow part of the next search while the application goes on. */
export async function prepareVellResolution(): Promise<void> {
  if (!configuredResolution) await askAhead(searchConfigured)
}

export function getVellResolution(): VellResolution {
  if (configuredResolution) return configuredResolution
  const resolution = searchConfigured(RESOLUTION_DEPS)
  // Every child started from now on finds what the user's login shell finds.
  if (resolution.pathEnv) process.env.PATH = resolution.pathEnv
  configuredResolution = resolution
  searchedAt = Date.now()
  const cli = toVellCli(resolution, engineOf(resolution), getNodeBinary())
  console.log(describeResolution(resolution, cli))
  if (resolution.rejectedOverride !== null) {
    console.error(`[Vell] Configured path ignored (does not exist): ${resolution.rejectedOverride}`)
  }
  return resolution
}

const isQorExecutable = (path: string) => /(^|[\\/])qor(\.(cmd|exe|bat|ps1))?$/i.test(path)

function engineOf({ script }: VellResolution): AgentEngineKind {
  if (configuredEngine !== 'auto') return configuredEngine
  return isQorExecutable(script) ? 'qor' : 'vell'
}

function toVellCli(
  resolution: VellResolution,
  kind: AgentEngineKind,
  nodePath: string | null,
): VellCli {
  const { script, useNode, needsShell, found } = resolution
  const nodeFound = !useNode || (nodePath !== null && existsSync(nodePath))
  const nodeName = nodePath ?? NODE_NOT_FOUND_NAME
  let failureReason: VellStartFailure | null = null
  if (!found) failureReason = { kind: 'vell-not-found', resolution }
  else if (!nodeFound) failureReason = { kind: 'node-not-found', node: nodeName }
  return {
    kind,
    script,
    node: nodeName,
    useNode,
    needsShell,
    found,
    nodeFound,
    appAsNode: nodeFound && nodePath !== null && nodePath === appRuntimeNode(),
    failureReason,
  }
}

export function getVellCli(): VellCli {
  const resolution = getVellResolution()
  return toVellCli(resolution, engineOf(resolution), getNodeBinary())
}

export const getConfiguredEngineKind = (): AgentEngineKind => engineOf(getVellResolution())

export function getVellCliForEngine(engine: AgentEngineKind): VellCli {
  const configured = getVellCli()
  if (configured.kind === engine) return configured
  let resolution = engineResolutions.get(engine)
  if (!resolution) {
    resolution = resolveVellBinary(RESOLUTION_DEPS, null, engine)
    if (resolution.found) engineResolutions.set(engine, resolution)
  }
  return toVellCli(resolution, engine, getNodeBinary())
}

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false

/** Agents are installed, moved and removed while the application runs. */
function forgetOutdatedSearches(): void {
  const known = [...engineResolutions.values()]
  if (configuredResolution) known.push(configuredResolution)
  const isOutdated = known.some(
    ({ found, script, rejectedOverride }) =>
      (rejectedOverride !== null && isFile(rejectedOverride)) ||
      (found ? !existsSync(script) : Math.abs(Date.now() - searchedAt) > FAILED_SEARCH_TTL_MS),
  )
  if (isOutdated) forgetSearches()
}

/** The agent for a start: the engine it names, or the configured one when that is not installed. */
export function resolveStartCli(options: { engine?: AgentEngineKind }): VellCli {
  forgetOutdatedSearches()
  if (!options.engine) return getVellCli()
  const cli = getVellCliForEngine(options.engine)
  if (cli.found) return cli
  appLog.warn(
    'vell',
    `Session engine ${options.engine} is not installed; starting the configured engine instead`,
  )
  return getVellCli()
}

function searchInstallations(probes: ResolutionProbes): VellInstallation[] {
  const rows: VellInstallation[] = []
  for (const kind of ['vell', 'qor'] as const) {
    const { found, script, source } = resolveVellBinary(probes, null, kind)
    const known = rows.some((row) => row.path.toLowerCase() === script.toLowerCase())
    if (found && !known) rows.push({ kind, path: script, source })
  }
  return rows
}

/** Does the slow part of a fresh look for installations while the application goes on. */
export const prepareVellInstallations = (): Promise<void> => askAhead(searchInstallations)

/** The installed agents, at most one of each engine, Vell first. */
export function detectVellInstallations(force = false): VellInstallation[] {
  const fresh = installations && Date.now() - installations.at < INSTALLATION_CACHE_TTL_MS
  if (force || !installations || !fresh) {
    installations = { at: Date.now(), rows: searchInstallations(RESOLUTION_DEPS) }
  }
  return installations.rows.map((row) => ({ ...row }))
}

export const firstDetectedInstallation = (rows: VellInstallation[]): VellInstallation | undefined =>
  rows.find((row) => row.kind === 'vell') ?? rows[0]

export function describeVellStartFailure(
  failure: VellStartFailure,
  translate: Translate = t,
): string {
  return failure.kind === 'vell-not-found'
    ? describeVellResolutionFailure(failure.resolution, translate)
    : translate('errors.vell.nodeNotFound', { node: failure.node })
}
