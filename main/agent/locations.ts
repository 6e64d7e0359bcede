/*
 * Lists the places where an agent may be installed, in order of preference. Everything about the
 * machine comes through `probes`, including which path rules apply, so the same code can work out
 * Windows paths on another system. Some functions return a path they have seen to exist, others
 * only candidates: `commonLocations` and `appInstalledVellLocations` leave it to the caller to
 * check that the script is there.
 */
import { APP_RELEASE_PATTERN, VELL_AGENT_RELEASES_DIR_NAME, VELL_CLI_PARTS } from './install-layout'
import { homeOf, isUsableFile, pathsOf, type ResolutionProbes } from './probes'
import { compareVersionsDesc } from './versions'

const NPM_PREFIX_TIMEOUT_MS = 5000

/** The folders in a folder, newest version first. */
function versionsIn(probes: ResolutionProbes, folder: string): string[] {
  const { join } = pathsOf(probes)
  // Files are dropped first, so that only folders get compared as versions.
  return probes
    .listDir(folder)
    .filter((name) => probes.isDirectory(join(folder, name)))
    .sort(compareVersionsDesc)
}

export function findCliJsNear(probes: ResolutionProbes, folder: string): string | null {
  const { join } = pathsOf(probes)
  // npm keeps global packages under `lib` on POSIX systems and directly under the prefix on
  // Windows. The `..` places serve a folder such as `/usr/local/bin`, from which `/usr/local/lib`
  // is reached. The first hit wins.
  const places = [[], ['lib'], ['..'], ['..', 'lib']]
  const candidates = places.map((place) => join(folder, ...place, ...VELL_CLI_PARTS))
  return candidates.find((path) => probes.exists(path)) ?? null
}

/** The agent installed under a package manager's prefix: its script, else a launcher. */
export function resolveFromPrefix(probes: ResolutionProbes, prefix: string): string | null {
  const { join } = pathsOf(probes)
  // On Windows launchers lie in the prefix itself, elsewhere usually in its `bin`.
  const shims = probes.isWindows
    ? [join(prefix, 'vell.cmd'), join(prefix, 'vell.exe')]
    : [join(prefix, 'bin', 'vell'), join(prefix, 'vell')]
  return findCliJsNear(probes, prefix) ?? shims.find((path) => isUsableFile(probes, path)) ?? null
}

/**
 * Runs npm, which may take up to the timeout. Null when the run fails, prints nothing or names a
 * folder that does not exist.
 */
export function npmGlobalPrefix(probes: ResolutionProbes, pathEnv: string): string | null {
  // `npm.cmd` is a batch file, which Windows runs only through its command interpreter.
  const output = probes.capture(probes.isWindows ? 'npm.cmd' : 'npm', ['prefix', '-g'], {
    shell: probes.isWindows,
    timeoutMs: NPM_PREFIX_TIMEOUT_MS,
    pathEnv,
  })
  const prefix = output?.trim()
  return prefix && probes.exists(prefix) ? prefix : null
}

/** The prefix of every Node that a version manager keeps, newest first within each manager. */
export function versionManagerPrefixes(probes: ResolutionProbes): string[] {
  const { env, isWindows } = probes
  const { join } = pathsOf(probes)
  const home = homeOf(probes)
  // fnm puts each Node one level deeper, as in `node-versions/v20.1.0/installation`; the other
  // managers use the version folder itself as the prefix.
  const inFnm = 'installation'
  // A root built from a variable that isn't set stays undefined and is skipped below. The order
  // counts: the versions of an earlier root all come before those of a later one, even if they are
  // older.
  const roots: [folder: string | undefined, suffix?: string][] = isWindows
    ? [
        [env.NVM_HOME],
        [env.APPDATA && join(env.APPDATA, 'nvm')],
        [env.APPDATA && join(env.APPDATA, 'fnm', 'node-versions'), inFnm],
        [env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'fnm', 'node-versions'), inFnm],
        [env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Volta', 'tools', 'image', 'node')],
      ]
    : [
        [join(home, '.nvm/versions/node')],
        [join(home, '.local/share/fnm/node-versions'), inFnm],
        [join(home, 'Library/Application Support/fnm/node-versions'), inFnm],
        [join(home, '.volta/tools/image/node')],
        [join(env.ASDF_DATA_DIR ?? join(home, '.asdf'), 'installs/nodejs')],
        [join(home, '.local/share/mise/installs/node')],
        [join(home, '.nodenv/versions')],
        ['/usr/local/n/versions/node'],
        [env.FNM_DIR && join(env.FNM_DIR, 'node-versions'), inFnm],
      ]
  const prefixes = roots.flatMap(([root, suffix = '']) =>
    root ? versionsIn(probes, root).map((version) => join(root, version, suffix)) : [],
  )
  // Two variables can lead to the same folder, for example `NVM_HOME` set to the `nvm` folder in
  // `APPDATA`. The first mention keeps its place.
  return [...new Set(prefixes)]
}

/** Where the Vell agent's own installer and updater put it. */
function vellManagedInstallLocations(probes: ResolutionProbes): string[] {
  const { join } = pathsOf(probes)
  // With `||` a variable that is set but empty also falls back to the home folder.
  const agentDir = probes.env.VELL_CODING_AGENT_DIR || join(homeOf(probes), '.vell', 'agent')
  const releases = join(agentDir, 'install', 'releases')
  // Scripts of the releases come first, newest version ahead, and the launchers serve as a
  // fallback.
  return [
    ...versionsIn(probes, releases).map((name) => join(releases, name, ...VELL_CLI_PARTS)),
    ...(probes.isWindows ? [join(agentDir, 'bin', 'vell.cmd')] : []),
    join(agentDir, 'bin', 'vell'),
  ]
}

export function commonLocations(probes: ResolutionProbes): string[] {
  const { env, isWindows } = probes
  const { join } = pathsOf(probes)
  const managed = vellManagedInstallLocations(probes)
  if (isWindows) {
    // Variables that aren't set add no folder, rather than a relative path.
    const npmFolders = [env.APPDATA, env.LOCALAPPDATA].flatMap((dir) =>
      dir ? [join(dir, 'npm')] : [],
    )
    // Within each npm folder the script comes before its launcher, since a `.cmd` file has to go
    // through cmd.exe.
    return [
      ...managed,
      ...npmFolders.flatMap((dir) => [join(dir, ...VELL_CLI_PARTS), join(dir, 'vell.cmd')]),
      join(env.ProgramFiles || 'C:\\Program Files', 'nodejs', ...VELL_CLI_PARTS),
    ]
  }
  const home = homeOf(probes)
  const packageFolders = [
    join(home, '.npm-global'),
    join(home, '.npm-packages'),
    '/opt/homebrew/lib',
    '/usr/local/lib',
    '/usr/lib',
  ]
  const launcherFolders = [
    join(home, '.npm-global/bin'),
    '/opt/homebrew/bin',
    '/usr/local/bin',
    '/usr/bin',
    join(home, '.local/bin'),
  ]
  // Every script is listed ahead of every launcher, so a script in `/usr/lib` is preferred to a
  // launcher in `/opt/homebrew/bin`.
  return [
    ...managed,
    ...packageFolders.map((dir) => join(dir, ...VELL_CLI_PARTS)),
    ...launcherFolders.map((dir) => join(dir, 'vell')),
  ]
}

/** The scripts of the releases that the application installed itself. */
export function appInstalledVellLocations(probes: ResolutionProbes): string[] {
  const { join } = pathsOf(probes)
  if (!probes.appInstallRoot) return []
  const releases = join(probes.appInstallRoot, VELL_AGENT_RELEASES_DIR_NAME)
  // The same pattern decides in `install` which old folders may be deleted, so both agree on what
  // a release of ours is.
  return versionsIn(probes, releases)
    .filter((name) => APP_RELEASE_PATTERN.test(name))
    .map((name) => join(releases, name, ...VELL_CLI_PARTS))
}
