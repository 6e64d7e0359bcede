import { existsSync, readdirSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { pathsEqual } from '../../shared/paths'

export interface GitExecutableLocation {
  executable: string
  addedToPath: boolean
}

export interface FindGitOptions {
  platform?: string
  env?: NodeJS.ProcessEnv
  home?: string
  exists?: (path: string) => boolean
  readdir?: (path: string) => string[]
  pathDelimiter?: string
}

function resolveOptions(options: FindGitOptions) {
  const { platform = process.platform, env = process.env } = options
  const paths = platform === 'win32' ? win32 : posix
  return {
    platform,
    env,
    paths,
    home: options.home ?? env.HOME ?? env.USERPROFILE ?? '',
    exists: options.exists ?? existsSync,
    readdir: options.readdir ?? ((path: string) => readdirSync(path)),
    pathDelimiter: options.pathDelimiter ?? paths.delimiter,
  }
}
type Inputs = ReturnType<typeof resolveOptions>

/** Windows spells it "Path" more often than not. */
const searchPathKey = (env: NodeJS.ProcessEnv) =>
  Object.keys(env).find((key) => key.toLowerCase() === 'path') ?? 'PATH'

function searchPathFolders({ env, pathDelimiter }: Inputs): string[] {
  return (env[searchPathKey(env)] ?? '')
    .split(pathDelimiter)
    .filter((entry) => entry.trim())
    .map((entry) => entry.replace(/^"/, '').replace(/"$/, ''))
}

function windowsPlaces({ env, home, readdir }: Inputs): string[] {
  const { join } = win32
  const agentHome = env.VELL_CODING_AGENT_DIR || join(home, '.vell', 'agent')
  const places = [
    ...['ucrt64\\bin', 'mingw64\\bin', 'bin', 'cmd'].map((dir) =>
      join(agentHome, 'win-git-bash', dir, 'git.exe'),
    ),
    join(env.ProgramFiles || 'C:\\Program Files', 'Git\\cmd\\git.exe'),
    join(env.ProgramFiles || 'C:\\Program Files', 'Git\\bin\\git.exe'),
    join(env['ProgramFiles(x86)'] || 'C:\\Program Files (x86)', 'Git\\cmd\\git.exe'),
  ]
  const local = env.LOCALAPPDATA
  const profile = env.USERPROFILE || home
  if (local) places.push(join(local, 'Programs\\Git\\cmd\\git.exe'))
  if (profile) places.push(join(profile, 'AppData\\Local\\Programs\\Git\\cmd\\git.exe'))
  if (local) {
    const desktop = join(local, 'GitHubDesktop')
    let versions: string[] = []
    try {
      versions = readdir(desktop).filter((name) => name.startsWith('app-'))
    } catch {
      // Not installed.
    }
    for (const version of versions) {
      for (const dir of ['cmd', 'bin', 'usr\\bin']) {
        places.push(join(desktop, version, 'resources\\app\\git', dir, 'git.exe'))
      }
    }
  }
  return places
}

const POSIX_PLACES = ['/usr/bin/git', '/usr/local/bin/git', '/opt/homebrew/bin/git', '/bin/git']

export function findGitExecutable(options: FindGitOptions = {}): string | null {
  const inputs = resolveOptions(options)
  const { env, exists, paths, platform } = inputs
  const configured = env.GIT_EXECUTABLE?.trim()
  if (configured && exists(configured)) return configured

  const name = platform === 'win32' ? 'git.exe' : 'git'
  const onPath = searchPathFolders(inputs).map((folder) => paths.join(folder, name))
  return (
    onPath.find((path) => exists(path)) ??
    (platform === 'win32' ? windowsPlaces(inputs) : POSIX_PLACES).find((path) => exists(path)) ??
    null
  )
}

/** Makes plain `git` work for every child started with this environment. */
export function ensureGitOnPath(options: FindGitOptions = {}): GitExecutableLocation | null {
  const inputs = resolveOptions(options)
  const { env, paths, platform, pathDelimiter } = inputs
  const executable = findGitExecutable(options)
  if (!executable) return null
  const folder = paths.dirname(executable)
  const isThere = searchPathFolders(inputs).some((entry) =>
    pathsEqual(entry, folder, platform === 'win32'),
  )
  if (isThere) return { executable, addedToPath: false }
  const key = searchPathKey(env)
  env[key] = env[key] ? `${folder}${pathDelimiter}${env[key]}` : folder
  return { executable, addedToPath: true }
}
