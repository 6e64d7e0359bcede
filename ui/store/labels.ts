import { agentEngineLabel, DEFAULT_AGENT_ENGINE_LABEL } from '../../shared/agent/engine'
import type { AgentInstallInfo, VellResolutionSource, VellStatus } from '../../shared/types/agent'
import type { Translate } from '../i18n'
import type { AppStore } from './store'

export type DotTone = 'neutral' | 'accent' | 'success' | 'warning' | 'error'

type ProcessStatus = VellStatus['status']

const PROCESS_TONES: Record<ProcessStatus, DotTone> = {
  running: 'success',
  starting: 'warning',
  error: 'error',
  stopped: 'neutral',
}

const SOURCE_LABELS = {
  override: 'diagnostics.resolutionSource.override',
  'npm-prefix': 'diagnostics.resolutionSource.npmPrefix',
  path: 'diagnostics.resolutionSource.path',
  'version-manager': 'diagnostics.resolutionSource.versionManager',
  'common-location': 'diagnostics.resolutionSource.commonLocation',
  bundled: 'diagnostics.resolutionSource.bundled',
  qor: 'diagnostics.resolutionSource.engineInstall',
  fallback: 'diagnostics.resolutionSource.fallback',
} as const satisfies Record<VellResolutionSource, string>

export const selectAgentLabel = ({ vellEngine }: Pick<AppStore, 'vellEngine'>): string =>
  agentEngineLabel(vellEngine) ?? DEFAULT_AGENT_ENGINE_LABEL

export const processDot = (status: ProcessStatus): { tone: DotTone; pulse: boolean } => ({
  tone: PROCESS_TONES[status],
  pulse: status === 'starting',
})

export const processStatusLabel = (status: ProcessStatus, t: Translate): string =>
  t(`status.processStatus.${status}`)

export const resolutionSourceLabel = (source: VellResolutionSource, t: Translate): string =>
  t(SOURCE_LABELS[source], { agent: agentEngineLabel('qor') ?? '' })

/** What the status bar says of the agent. */
export function agentStateText(
  {
    vellStatus,
    vellPid,
    agentInstallInfo: install,
    vellEngine,
  }: Pick<AppStore, 'vellStatus' | 'vellPid' | 'agentInstallInfo' | 'vellEngine'>,
  t: Translate,
): string {
  const agent = selectAgentLabel({ vellEngine })
  if (install?.found === false) return t('statusBar.vellNotFound', { agent })
  if (vellStatus === 'running') return t('statusBar.vellRunning', { agent, pid: vellPid ?? '' })
  if (vellStatus === 'starting') return t('statusBar.vellStarting', { agent })
  if (vellStatus === 'error') return t('statusBar.vellError', { agent })
  return install?.version
    ? t('statusBar.vellStoppedVersion', { agent, version: install.version })
    : t('statusBar.vellStopped', { agent })
}

export function installTooltip(
  install: AgentInstallInfo | null,
  agent: string,
  t: Translate,
): string | undefined {
  if (!install) return undefined
  if (!install.found) return t('statusBar.vellNotFoundTooltip', { agent })
  return t('statusBar.vellInstallTooltip', {
    agent,
    version: install.version ?? t('status.agentInstall.unknownVersion'),
    path: install.script,
  })
}
