/*
 * Turns a council member into the command that starts it for one read-only run. The work has two
 * steps: an asynchronous lookup of what is installed, then a synchronous build of file, arguments
 * and environment from that result. A missing or unusable program comes back as an error text, so
 * callers must tell the two shapes of the result apart before spawning.
 */
import { councilAgentLabel } from '../../shared/agent/council'
import { t } from '../../shared/i18n'
import type { AgentEngineKind } from '../../shared/types/agent'
import type { CouncilMemberId } from '../../shared/types/settings'
import { describeVellStartFailure, getVellCli, type VellCli } from '../agent/find/cli'
import { isCmdShim } from '../agent/find/search-path'
import { escapeCmdSpawn, type Invocation } from '../agent/process/cmd-quoting'
import { buildVellRunEnv, childProcessEnv } from '../agent/process/run-environment'
import { buildVellInvocation } from '../agent/run/invocation'
import { resolveAgent } from './locate'

type OutsideMemberId = Exclude<CouncilMemberId, 'vell'>

/**
 * The id decides which field is there: a full CLI description for 'vell', a bare path or null for
 * the others.
 */
export type ConsultantInstall =
  { id: 'vell'; cli: VellCli } | { id: OutsideMemberId; executable: string | null }

export interface ConsultantCommand extends Invocation {
  /** Through cmd.exe, for which `file` and `args` are quoted. */
  shell: boolean
  env: NodeJS.ProcessEnv
}

export type ConsultantLaunch = ConsultantCommand | { error: string }

const VELL_ONE_SHOT = ['-p', '--mode', 'json', '--no-session']

/** These switches are all that keeps a member from writing: no permission rule applies to it. */
const READ_ONLY_ARGS: Record<AgentEngineKind | OutsideMemberId, string[]> = {
  vell: [...VELL_ONE_SHOT, '--exclude-tools', 'bash,edit,write'],
  qor: [...VELL_ONE_SHOT, '--tools', 'read,grep,glob'],
  claude: [
    '-p',
    '--permission-mode',
    'plan',
    '--output-format',
    'stream-json',
    '--include-partial-messages',
    '--verbose',
  ],
  codex: ['exec', '--json', '--sandbox', 'read-only'],
}

/**
 * Looks up one member and never builds a command, which lets the builder be called with made-up
 * installs.
 */
export const installedConsultant = async (id: CouncilMemberId): Promise<ConsultantInstall> =>
  id === 'vell' ? { id, cli: await getVellCli() } : { id, executable: await resolveAgent(id) }

/** Throws for a path that cmd.exe can't be given. */
export function buildConsultantLaunch(
  install: ConsultantInstall,
  isWindows = process.platform === 'win32',
  inheritedEnv = process.env,
): ConsultantLaunch {
  // The switches follow cli.kind, not the member id: a 'qor' engine under the id 'vell' gets a
  // list of allowed tools, a 'vell' engine a list of excluded ones.
  if (install.id === 'vell') {
    const { cli } = install
    if (cli.failureReason) return { error: describeVellStartFailure(cli.failureReason) }
    return {
      ...buildVellInvocation(cli, READ_ONLY_ARGS[cli.kind]),
      shell: cli.needsShell,
      env: buildVellRunEnv(cli.needsShell, inheritedEnv, cli.appAsNode),
    }
  }
  const { id, executable } = install
  if (!executable) {
    return { error: t('errors.council.agentNotFound', { agent: councilAgentLabel(id) }) }
  }
  // On Windows a path such as C:\a b\codex.cmd goes through the shell and is quoted, while
  // codex.exe in the same folder starts directly.
  const shell = isCmdShim(isWindows, executable)
  return {
    ...escapeCmdSpawn(shell, executable, READ_ONLY_ARGS[id]),
    shell,
    // The keys in Vell's environment file are not for other vendors' programs.
    env: childProcessEnv(shell, inheritedEnv),
  }
}
