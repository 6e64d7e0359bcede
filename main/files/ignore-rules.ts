const IGNORED_DIRS: ReadonlySet<string> = new Set([
  'node_modules',
  '.git',
  '.next',
  'dist',
  'build',
  'out',
  '.cache',
  '__pycache__',
  '.venv',
  'venv',
  '.tox',
  'target',
  'coverage',
  '.nyc_output',
])

// A home folder opened as a workspace holds stores of tools with millions of files.
const HOME_TOOLING_IGNORED: ReadonlySet<string> = new Set([
  '.npm',
  '.pnpm-store',
  '.yarn',
  '.bun',
  '.nvm',
  '.cargo',
  '.rustup',
  '.gradle',
  '.m2',
  '.local',
  '.docker',
  '.codex',
  '.gemini',
  '.Trash',
])
const DARWIN_HOME_IGNORED: ReadonlySet<string> = new Set(['Library'])
const WIN32_PROFILE_IGNORED: ReadonlySet<string> = new Set([
  'appdata',
  'application data',
  'local settings',
  'cookies',
  'recent',
  'sendto',
  'start menu',
  'templates',
  'nethood',
  'printhood',
  'my documents',
  'my music',
  'my pictures',
  'my videos',
])
const WORKSPACE_ROOT_DEPTH = 0

const isIgnoredDirName = (name: string): boolean => IGNORED_DIRS.has(name)

export function isIgnoredHomeRootDirName(
  name: string,
  platform: string = process.platform,
): boolean {
  if (HOME_TOOLING_IGNORED.has(name)) return true
  if (platform === 'darwin') return DARWIN_HOME_IGNORED.has(name)
  if (platform !== 'win32') return false
  const folded = name.toLowerCase()
  return WIN32_PROFILE_IGNORED.has(folded) || folded.startsWith('ntuser.')
}

/** Whether to pass over an entry; `depth` is 0 for the workspace folder's own entries. */
export type IgnoreRule = (name: string, depth: number) => boolean

export function ignoreRule(isHomeWorkspace: boolean): IgnoreRule {
  return (name, depth) =>
    isIgnoredDirName(name) ||
    (isHomeWorkspace && depth === WORKSPACE_ROOT_DEPTH && isIgnoredHomeRootDirName(name))
}
