import { COUNCIL_AGENT_IDS } from '../../shared/agent/council'
import type { CouncilMemberId } from '../../shared/types/settings'
import { getVellCli, type VellCli } from '../agent/find/cli'
import { npmGlobalPrefix } from '../agent/find/locations'
import {
  firstExisting,
  homeOf,
  pathsOf,
  RESOLUTION_DEPS,
  type ResolutionProbes,
} from '../agent/find/probes'
import { whichInPath } from '../agent/find/search-path'

const AGENT_BINARIES: Record<CouncilMemberId, string> = {
  vell: 'vell',
  claude: 'claude',
  codex: 'codex',
}

export interface CouncilMachine {
  probes: ResolutionProbes
  configuredAgent(): Promise<Pick<VellCli, 'found' | 'script'>>
}

const THIS_MACHINE: CouncilMachine = { probes: RESOLUTION_DEPS, configuredAgent: getVellCli }

/** Where installers usually put a member's program. */
function candidatePaths(id: CouncilMemberId, probes: ResolutionProbes): string[] {
  const { join } = pathsOf(probes)
  const name = AGENT_BINARIES[id]
  if (probes.isWindows) {
    const { APPDATA, LOCALAPPDATA } = probes.env
    const npmFolders = [APPDATA, LOCALAPPDATA].flatMap((dir) => (dir ? [join(dir, 'npm')] : []))
    return [...npmFolders, 'C:\\Program Files\\nodejs'].map((dir) => join(dir, `${name}.cmd`))
  }
  const home = homeOf(probes)
  // Without a home these would be relative, and so name a file of the project.
  const inHome = home ? [join(home, '.local/bin'), join(home, '.npm-global/bin')] : []
  return ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', ...inHome].map((dir) =>
    join(dir, name),
  )
}

/** The path of a member's program. Looked up each time: it may have been installed meanwhile. */
export async function resolveAgent(
  id: CouncilMemberId,
  { probes, configuredAgent } = THIS_MACHINE,
): Promise<string | null> {
  // For every member: this search also adds the login shell's folders to our search path.
  const { found, script } = await configuredAgent()
  if (id === 'vell' && found) return script
  const name = AGENT_BINARIES[id]
  const pathEnv = probes.env.PATH ?? ''
  const inPath = await whichInPath(probes, name, pathEnv)
  if (inPath) return inPath

  const { join } = pathsOf(probes)
  const prefix = await npmGlobalPrefix(probes, pathEnv)
  const inPrefix = probes.isWindows ? `${name}.cmd` : join('bin', name)
  return firstExisting(probes, [
    ...(prefix ? [join(prefix, inPrefix)] : []),
    ...candidatePaths(id, probes),
  ])
}

export const detectAgents = (machine = THIS_MACHINE) =>
  Promise.all(
    COUNCIL_AGENT_IDS.map(async (id) => {
      const path = await resolveAgent(id, machine)
      return { id, found: path !== null, path }
    }),
  )
