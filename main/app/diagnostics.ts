/*
 * Answers `diagnostics:get` with one report on the application, the agent, the workspaces,
 * provider keys, permissions and storage. `collectDiagnostics` first settles the active folder and
 * the engine, then runs the separate readers side by side and merges their results. Readers that
 * expect trouble turn it into a value, such as null or an error text, so that the report can still
 * be made.
 */
import { delimiter } from 'node:path'
import { app } from 'electron'
import type {
  DiagnosticsAgentBinary,
  DiagnosticsAppInfo,
  DiagnosticsReport,
  DiagnosticsWorkspaceRow,
} from '../../shared/types/extensions'
import { messageOf } from '../../shared/values'
import { findConfiguredEngineKind, getVellCli, getVellResolution } from '../agent/find/cli'
import { extractVersionLine } from '../agent/install/install-info'
import { loadVellDotenv } from '../agent/process/run-environment'
import { reportVellStartFailure, runVellCli } from '../agent/run/one-shot'
import { appLog } from '../base/app-log'
import { getGuiDataDir } from '../base/data-dir'
import { exists } from '../base/exists'
import { handle } from '../base/handle'
import { canEnter } from '../base/silent-drive'
import { readModelsConfigFile, reportModelsReadFailure } from '../extensions/models-file'
import { summarizeProviders } from '../extensions/provider-keys'
import { getQorSessionsRoot, getSessionsRoot } from '../sessions/session-roots'
import { getSettingsPath, loadAppSettings } from '../settings/app-settings'
import {
  buildWorkspaceRulesStatus,
  getGlobalPermissionRulesPath,
  readRules,
} from '../settings/permission-rules'
import { workspaceTrustStore } from '../settings/workspace-trust'
import type { WorkspaceManager } from '../workspaces/workspace-manager'

const VELL_VERSION_TIMEOUT_MS = 10_000

function appInfo(): DiagnosticsAppInfo {
  const { electron = 'unknown', chrome = 'unknown', node = 'unknown' } = process.versions
  return {
    version: app.getVersion(),
    shell: electron,
    browser: chrome,
    runtime: node,
    platform: process.platform,
  }
}

async function agentBinary(): Promise<DiagnosticsAgentBinary> {
  const [cli, resolution] = await Promise.all([getVellCli(), getVellResolution()])
  // Only the number of PATH entries is reported, not the entries. Empty ones don't count:
  // `/bin::/usr/bin` gives 2.
  return {
    found: cli.found,
    script: cli.script,
    source: resolution.source,
    useNode: cli.useNode,
    nodeBinary: cli.node,
    nodeFound: cli.nodeFound,
    needsShell: cli.needsShell,
    rejectedOverride: resolution.rejectedOverride,
    failureReason: reportVellStartFailure(cli.failureReason),
    pathEntryCount: resolution.pathEnv.split(delimiter).filter(Boolean).length,
  }
}

/** Null when there is no agent, or it doesn't say. */
async function agentVersion(folder: string | null): Promise<string | null> {
  // Without a folder the agent runs in the home folder. `||` also passes over an empty `HOME`,
  // which `??` would keep.
  const cwd = folder ?? (process.env.HOME || process.cwd())
  const { success, output } = await runVellCli(['--version'], cwd, VELL_VERSION_TIMEOUT_MS)
  return success ? extractVersionLine(output) : null
}

/**
 * `pathExists` has three values: true, false, and null when `canEnter` gives no answer. A
 * workspace without a manager counts as stopped.
 */
const workspaceRows = (manager: WorkspaceManager): Promise<DiagnosticsWorkspaceRow[]> =>
  Promise.all(
    manager.getWorkspaces().map(async ({ id, name, path }) => ({
      id,
      name,
      path,
      pathExists: (await canEnter(path)) ?? null,
      trusted: workspaceTrustStore.isTrusted(path),
      vellStatus: manager.getVellManager(id)?.getStatus().status ?? 'stopped',
    })),
  )

/**
 * Both outcomes have the same two keys, because the report spreads the result into its top level.
 */
async function providers() {
  const read = await readModelsConfigFile(await findConfiguredEngineKind())
  if (read.error !== undefined) {
    const providersError = reportModelsReadFailure(read.location.name, read.failure)
    return { providers: null, providersError }
  }
  // The process environment is spread last, so it wins over the dotenv file where both set a
  // variable.
  const env = { ...loadVellDotenv(), ...process.env }
  return { providers: summarizeProviders(read.config, env), providersError: null }
}

/**
 * A failed read becomes a message with a null count. Left as a rejection, it would fail the
 * `Promise.all` below and with it the whole report.
 */
const globalRules = () =>
  readRules(getGlobalPermissionRulesPath()).then(
    ({ rules }) => ({ globalRuleCount: rules.length, globalRulesError: null }),
    (error) => ({ globalRuleCount: null, globalRulesError: messageOf(error) }),
  )

/** Everything that explains why an agent doesn't start or behaves oddly, and no key. */
async function collectDiagnostics(manager: WorkspaceManager): Promise<DiagnosticsReport> {
  const folder = manager.getActiveWorkspace()?.path ?? null
  const engine = await findConfiguredEngineKind()
  // May be undefined as well as true or false, and the two uses below differ: the version is asked
  // in the folder only when this is true, while the workspace rules lose the folder only when it
  // is undefined.
  const isThere = folder ? await canEnter(folder) : false
  const sessionsRoot = engine === 'qor' ? getQorSessionsRoot() : getSessionsRoot()
  // The results are taken by position, so a new reader needs the same place in both lists. None of
  // them waits for another.
  const [{ permissionMode }, vellBinary, vellVersion, workspaces, keys, rules, sessionsRootExists] =
    await Promise.all([
      loadAppSettings(),
      agentBinary(),
      agentVersion(isThere ? folder : null),
      workspaceRows(manager),
      providers(),
      globalRules(),
      exists(sessionsRoot),
    ])
  // The names returned by `providers` and `globalRules` become report fields through the spreads.
  // `recentErrors` keeps log entries of every level but `info`.
  return {
    generatedAt: Date.now(),
    app: appInfo(),
    vellBinary,
    vellVersion,
    workspaces,
    ...keys,
    permissions: {
      mode: permissionMode,
      ...rules,
      workspace: await buildWorkspaceRulesStatus(isThere === undefined ? null : folder),
    },
    storage: {
      guiDataDir: getGuiDataDir(),
      settingsPath: getSettingsPath(),
      sessionsRoot,
      sessionsRootExists,
    },
    recentErrors: (await appLog.getRecent()).filter(({ level }) => level !== 'info'),
  }
}

/**
 * Asks for the workspace manager alone, so the full `IpcContext` fits as well as a small object in
 * a test.
 */
export function registerDiagnosticsHandlers({
  workspaceManager,
}: {
  workspaceManager: WorkspaceManager
}): void {
  handle('diagnostics:get', () => collectDiagnostics(workspaceManager))
}
