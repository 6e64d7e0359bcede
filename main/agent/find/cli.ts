import { type Translate, t } from '../../../shared/i18n'
import type { AgentEngineKind, VellInstallation } from '../../../shared/types/agent'
import { appLog } from '../../base/app-log'
import {
  describeVellResolutionFailure,
  type EngineSetting,
  normalizeOverride,
  resolveVellBinary,
  type VellResolution,
} from './executable'
import { appRuntimeNode, findNode } from './node-runtime'
import { homeOf, isUsableFile, RESOLUTION_DEPS } from './probes'
import { describeResolution } from './resolution-report'
import { searchPath } from './search-path'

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
/** A search takes seconds, so a failed one is cached briefly for the starts that follow it. */
const FAILED_SEARCH_TTL_MS = 5_000
const NODE_NOT_FOUND_NAME = process.platform === 'win32' ? 'node.exe' : 'node'

type Sought = 'configured' | AgentEngineKind

interface Searches {
  /** Running searches, shared by all callers that look for the same agent. */
  underWay: Map<Sought, Promise<VellResolution>>
  done: Map<Sought, { at: number; resolution: VellResolution }>
  node?: string | null
}

const noSearches = (): Searches => ({ underWay: new Map(), done: new Map() })

let configuredOverride: string | null = null
let configuredEngine: EngineSetting = 'auto'
/** The configured agent's resolved script; until it is resolved, the path from the settings. */
let configuredScript = ''
let searches = noSearches()
let installations: { at: number; rows: VellInstallation[] } | undefined

/** Applies the settings of the agent's path and engine; the next use searches when they changed. */
export function setVellExecutableOverride(
  path: string | null | undefined,
  engine: EngineSetting = 'auto',
): void {
  const override = normalizeOverride(path, homeOf(process))
  const unchanged = override === configuredOverride && engine === configuredEngine
  if (unchanged && (searches.done.has('configured') || searches.underWay.has('configured'))) return
  configuredOverride = override
  configuredEngine = engine
  configuredScript = override ?? ''
  searches = noSearches()
}

export function resetVellResolution(): void {
  searches = noSearches()
  installations = undefined
}

async function getNodeBinary(): Promise<string | null> {
  const current = searches
  if (current.node === undefined) current.node = await findNode()
  return current.node
}

async function search(sought: Sought, current: Searches): Promise<VellResolution> {
  const isConfigured = sought === 'configured'
  const resolution = isConfigured
    ? await resolveVellBinary(RESOLUTION_DEPS, configuredOverride, configuredEngine)
    : await resolveVellBinary(RESOLUTION_DEPS, null, sought)
  if (current !== searches) return resolution
  if (isConfigured) await adoptConfigured(resolution)
  if (isConfigured || resolution.found) current.done.set(sought, { at: Date.now(), resolution })
  return resolution
}

async function adoptConfigured(resolution: VellResolution): Promise<void> {
  // Every child started from now on finds what the user's login shell finds.
  if (resolution.pathEnv) process.env.PATH = resolution.pathEnv
  configuredScript = resolution.script
  const cli = await toVellCli(resolution, getConfiguredEngineKind())
  console.log(describeResolution(resolution, cli))
  if (resolution.rejectedOverride !== null) {
    console.error(`[Vell] Configured path ignored (does not exist): ${resolution.rejectedOverride}`)
  }
}

async function find(sought: Sought): Promise<VellResolution> {
  const current = searches
  const known = current.done.get(sought)
  if (known) return known.resolution
  let underWay = current.underWay.get(sought)
  if (!underWay) {
    underWay = search(sought, current).finally(() => current.underWay.delete(sought))
    current.underWay.set(sought, underWay)
  }
  const resolution = await underWay
  // The settings may have changed meanwhile, or an agent was installed.
  return current === searches ? resolution : find(sought)
}

/** The result of the search for the configured agent. */
export const getVellResolution = (): Promise<VellResolution> => find('configured')

const isQorExecutable = (path: string) => /(^|[\\/])qor(\.(cmd|exe|bat|ps1))?$/i.test(path)

/** Gives what is started from now on the search path of the user's login shell, before an agent is found. */
export async function adoptSearchPath(): Promise<void> {
  process.env.PATH = await searchPath(RESOLUTION_DEPS)
}

/** The engine as known now; a running search may still find the other engine. */
export function getConfiguredEngineKind(): AgentEngineKind {
  if (configuredEngine !== 'auto') return configuredEngine
  return isQorExecutable(configuredScript) ? 'qor' : 'vell'
}

/** Like `getConfiguredEngineKind`, but waits for the search when the settings name no engine. */
export const findConfiguredEngineKind = async (): Promise<AgentEngineKind> =>
  configuredEngine === 'auto' ? (await getVellCli()).kind : configuredEngine

async function toVellCli(resolution: VellResolution, kind: AgentEngineKind): Promise<VellCli> {
  const { script, useNode, needsShell, found } = resolution
  const nodePath = await getNodeBinary()
  const nodeFound = !useNode || (nodePath !== null && (await RESOLUTION_DEPS.exists(nodePath)))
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

export async function getVellCli(): Promise<VellCli> {
  const resolution = await getVellResolution()
  return toVellCli(resolution, getConfiguredEngineKind())
}

export async function getVellCliForEngine(engine: AgentEngineKind): Promise<VellCli> {
  const configured = await getVellCli()
  return configured.kind === engine ? configured : toVellCli(await find(engine), engine)
}

/** Agents are installed, moved and removed while the application runs. */
async function forgetOutdatedSearches(): Promise<void> {
  const current = searches
  for (const { at, resolution } of current.done.values()) {
    const { found, script, rejectedOverride } = resolution
    const isOutdated =
      (found
        ? !(await RESOLUTION_DEPS.exists(script))
        : Math.abs(Date.now() - at) > FAILED_SEARCH_TTL_MS) ||
      (rejectedOverride !== null && (await isUsableFile(RESOLUTION_DEPS, rejectedOverride)))
    if (!isOutdated) continue
    if (current === searches) searches = noSearches()
    return
  }
}

/** The agent for a start: the engine it names, or the configured one when that is not installed. */
export async function resolveStartCli(options: { engine?: AgentEngineKind }): Promise<VellCli> {
  await forgetOutdatedSearches()
  if (!options.engine) return getVellCli()
  const cli = await getVellCliForEngine(options.engine)
  if (cli.found) return cli
  appLog.warn(
    'vell',
    `Session engine ${options.engine} is not installed; starting the configured engine instead`,
  )
  return getVellCli()
}

async function searchInstallations(): Promise<VellInstallation[]> {
  const rows: VellInstallation[] = []
  for (const kind of ['vell', 'qor'] as const) {
    const { found, script, source } = await resolveVellBinary(RESOLUTION_DEPS, null, kind)
    const known = rows.some((row) => row.path.toLowerCase() === script.toLowerCase())
    if (found && !known) rows.push({ kind, path: script, source })
  }
  return rows
}

/** The installed agents, at most one of each engine, Vell first. */
export async function detectVellInstallations(force = false): Promise<VellInstallation[]> {
  const fresh = installations && Date.now() - installations.at < INSTALLATION_CACHE_TTL_MS
  if (force || !installations || !fresh) {
    const rows = await searchInstallations()
    installations = { at: Date.now(), rows }
  }
  return installations.rows.map((row) => ({ ...row }))
}

export function describeVellStartFailure(
  failure: VellStartFailure,
  translate: Translate = t,
): string {
  return failure.kind === 'vell-not-found'
    ? describeVellResolutionFailure(failure.resolution, translate)
    : translate('errors.vell.nodeNotFound', { node: failure.node })
}
