/*
 * Works out where the agent may sit on this machine, reading everything through the `probes`
 * passed in, so path rules follow `probes.isWindows` and not the host. Some functions check the
 * disk and answer one path or null. Others answer a list of candidates, best first, whose final
 * file is still unchecked, so the caller has to test each one. The folders kept per version go
 * through one helper, which puts newer versions ahead of older ones.
 */
import {
  APP_RELEASE_PATTERN,
  VELL_AGENT_RELEASES_DIR_NAME,
  VELL_CLI_PARTS,
} from '../install-layout'
import { compareVersionsDesc } from '../versions'
import { firstExisting, firstUsableFile, homeOf, pathsOf, type ResolutionProbes } from './probes'

const NPM_PREFIX_TIMEOUT_MS = 5000

/** The folders in a folder, newest version first. */
async function versionsIn(probes: ResolutionProbes, folder: string): Promise<string[]> {
  const { join } = pathsOf(probes)
  const versions: string[] = []
  for (const name of await probes.listDir(folder)) {
    // A stray file beside the version folders is dropped here, so callers can join further parts
    // below each name.
    if (await probes.isDirectory(join(folder, name))) versions.push(name)
  }
  return versions.sort(compareVersionsDesc)
}

export function findCliJsNear(probes: ResolutionProbes, folder: string): Promise<string | null> {
  const { join } = pathsOf(probes)
  // Tried in this order. For `/usr/local/bin` the script is looked for under `/usr/local/bin`,
  // `/usr/local/bin/lib`, `/usr/local` and `/usr/local/lib`, so both a prefix and its launcher
  // folder lead to it.
  const places = [[], ['lib'], ['..'], ['..', 'lib']]
  return firstExisting(
    probes,
    places.map((place) => join(folder, ...place, ...VELL_CLI_PARTS)),
  )
}

/** The agent installed under a package manager's prefix: its script, else a launcher. */
export async function resolveFromPrefix(
  probes: ResolutionProbes,
  prefix: string,
): Promise<string | null> {
  const { join } = pathsOf(probes)
  const shims = probes.isWindows
    ? [join(prefix, 'vell.cmd'), join(prefix, 'vell.exe')]
    : [join(prefix, 'bin', 'vell'), join(prefix, 'vell')]
  // Launchers are checked only when no script is found, and must be files: a folder named `vell`
  // in the prefix does not count.
  return (await findCliJsNear(probes, prefix)) ?? firstUsableFile(probes, shims)
}

export async function npmGlobalPrefix(
  probes: ResolutionProbes,
  pathEnv: string,
): Promise<string | null> {
  // On Windows npm is a batch file, which needs the command interpreter to start.
  const output = await probes.capture(probes.isWindows ? 'npm.cmd' : 'npm', ['prefix', '-g'], {
    shell: probes.isWindows,
    timeoutMs: NPM_PREFIX_TIMEOUT_MS,
    pathEnv,
  })
  const prefix = output?.trim()
  // Null when npm fails, prints only blanks, or names a folder that is not on disk.
  return prefix && (await probes.exists(prefix)) ? prefix : null
}

/** The prefix of every Node that a version manager keeps, newest first within each manager. */
export async function versionManagerPrefixes(probes: ResolutionProbes): Promise<string[]> {
  const { env, isWindows } = probes
  const { join } = pathsOf(probes)
  const home = homeOf(probes)
  const inFnm = 'installation'
  // An unset variable leaves its root undefined instead of reaching `join`, which throws on
  // undefined; the loop below skips such roots.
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
  // The set keeps the first position of a repeated prefix, for example when FNM_DIR names the
  // default fnm folder.
  const prefixes = new Set<string>()
  for (const [root, suffix = ''] of roots) {
    if (!root) continue
    // For fnm this gives `<root>/<version>/installation`; an empty suffix adds nothing to the
    // path.
    for (const version of await versionsIn(probes, root)) prefixes.add(join(root, version, suffix))
  }
  return [...prefixes]
}

/** Where the Vell agent's own installer and updater put it. */
async function vellManagedInstallLocations(probes: ResolutionProbes): Promise<string[]> {
  const { join } = pathsOf(probes)
  const agentDir = probes.env.VELL_CODING_AGENT_DIR || join(homeOf(probes), '.vell', 'agent')
  const releases = join(agentDir, 'install', 'releases')
  // Unpacked releases come before the launchers in `bin`, and on Windows the `.cmd` launcher
  // before the one without an extension.
  return [
    ...(await versionsIn(probes, releases)).map((name) => join(releases, name, ...VELL_CLI_PARTS)),
    ...(probes.isWindows ? [join(agentDir, 'bin', 'vell.cmd')] : []),
    join(agentDir, 'bin', 'vell'),
  ]
}

export async function commonLocations(probes: ResolutionProbes): Promise<string[]> {
  const { env, isWindows } = probes
  const { join } = pathsOf(probes)
  const managed = await vellManagedInstallLocations(probes)
  if (isWindows) {
    const npmFolders = [env.APPDATA, env.LOCALAPPDATA].flatMap((dir) =>
      dir ? [join(dir, 'npm')] : [],
    )
    // In each npm folder the script goes ahead of its `.cmd` launcher.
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
  return [
    ...managed,
    ...packageFolders.map((dir) => join(dir, ...VELL_CLI_PARTS)),
    ...launcherFolders.map((dir) => join(dir, 'vell')),
  ]
}

/** The scripts of the releases that the application installed itself. */
export async function appInstalledVellLocations(probes: ResolutionProbes): Promise<string[]> {
  const { join } = pathsOf(probes)
  if (!probes.appInstallRoot) return []
  const releases = join(probes.appInstallRoot, VELL_AGENT_RELEASES_DIR_NAME)
  // Filtering keeps the newest-first order. `1.2.3` and `1.2.3-beta.1` pass, while `v1.2.3` or
  // `1.2.3.tmp` are left out.
  return (await versionsIn(probes, releases))
    .filter((name) => APP_RELEASE_PATTERN.test(name))
    .map((name) => join(releases, name, ...VELL_CLI_PARTS))
}
