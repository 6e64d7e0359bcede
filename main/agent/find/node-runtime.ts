import { posix, win32 } from 'node:path'
import { isNewerVersion } from '../versions'
import { firstExisting, RESOLUTION_DEPS, type ResolutionProbes } from './probes'
import { whichInPath } from './search-path'

const VELL_MIN_NODE_VERSION = '22.19.0'

export const nodeSatisfiesVell = (version: string | undefined): boolean =>
  !!version && !isNewerVersion(VELL_MIN_NODE_VERSION, version)

/** The application's own executable, when its runtime is new enough to run the agent's script. */
export function appRuntimeNode(): string | null {
  return nodeSatisfiesVell(process.versions.node) ? process.execPath : null
}

function fixedNodePaths({ env, isWindows }: ResolutionProbes): string[] {
  if (!isWindows) return ['/usr/bin', '/usr/local/bin', '/opt/homebrew/bin'].map(nodeIn)
  const local = env.LOCALAPPDATA
  const inLocal = (...parts: string[]) => (local ? [win32.join(local, ...parts, 'node.exe')] : [])
  return [
    // The agent's own Windows installer keeps a Node there; the second is its older layout.
    ...inLocal('vell-node', 'current'),
    ...inLocal('vell-node'),
    win32.join(env.ProgramFiles || 'C:\\Program Files', 'nodejs', 'node.exe'),
    win32.join(env['ProgramFiles(x86)'] || 'C:\\Program Files (x86)', 'nodejs', 'node.exe'),
    ...inLocal('fnm_multishells'),
  ]
}
const nodeIn = (folder: string) => posix.join(folder, 'node')

/** The Node that runs the agent's script, the application itself when nothing else is installed. */
export async function findNode(
  probes: ResolutionProbes = RESOLUTION_DEPS,
  appNode: string | null = appRuntimeNode(),
): Promise<string | null> {
  const { NODE, npm_node_execpath, PATH = '' } = probes.env
  const named = [NODE, npm_node_execpath, ...fixedNodePaths(probes)].filter((path) => !!path)
  return (
    (await firstExisting(probes, named as string[])) ??
    (await whichInPath(probes, 'node', PATH)) ??
    appNode
  )
}
