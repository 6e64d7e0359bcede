/*
 * Finds the qor executable, either by searching or from a path the user gave. The search goes from
 * PATH through fixed install folders to npm's global prefix, as a lazy generator from which
 * callers take the first candidate or the first that reports a version. A given path skips that
 * search and the version check.
 */
import { npmGlobalPrefix } from './locations'
import { homeOf, isUsableFile, pathsOf, type ResolutionProbes } from './probes'
import { isCmdShim, whichInPath } from './search-path'

const IDENTITY_PROBE_TIMEOUT_MS = 5000

/**
 * The second POSIX entry also covers a prefix that is itself the folder holding the program, as a
 * user's override may be.
 */
function qorShimCandidates(probes: ResolutionProbes, prefix: string): string[] {
  const { join } = pathsOf(probes)
  return probes.isWindows
    ? [join(prefix, 'qor.cmd'), join(prefix, 'qor.exe')]
    : [join(prefix, 'bin', 'qor'), join(prefix, 'qor')]
}

function fixedQorLocations(probes: ResolutionProbes): string[] {
  const { env, isWindows } = probes
  const { join } = pathsOf(probes)
  if (isWindows) {
    const { APPDATA, LOCALAPPDATA } = env
    return [
      ...(APPDATA ? [join(APPDATA, 'npm', 'qor.exe')] : []),
      ...(LOCALAPPDATA
        ? [join(LOCALAPPDATA, 'npm', 'qor.exe'), join(LOCALAPPDATA, 'qor', 'qor.exe')]
        : []),
      join(env.USERPROFILE || env.HOME || '', '.bun', 'bin', 'qor.exe'),
    ]
  }
  const home = homeOf(probes)
  const folders = ['.local/bin', '.bun/bin', '.npm-global/bin', '.npm-packages/bin']
  return [
    ...folders.map((dir) => join(home, dir, 'qor')),
    '/opt/homebrew/bin/qor',
    '/usr/local/bin/qor',
    '/usr/bin/qor',
  ]
}

/** Lazy, since the last step asks npm. */
function* qorCandidates(probes: ResolutionProbes, pathEnv: string): Generator<string> {
  const onPath = whichInPath(probes, 'qor', pathEnv)
  if (onPath) yield onPath
  for (const path of fixedQorLocations(probes)) if (isUsableFile(probes, path)) yield path
  // Reached only when the caller has turned down everything before it.
  const prefix = npmGlobalPrefix(probes, pathEnv)
  if (!prefix) return
  for (const path of qorShimCandidates(probes, prefix)) if (isUsableFile(probes, path)) yield path
}

export function resolveQorBinary(probes: ResolutionProbes, pathEnv: string): string | null {
  // Returning on the first pass closes the generator, so npm is not asked when an earlier place
  // has a hit.
  for (const candidate of qorCandidates(probes, pathEnv)) return candidate
  return null
}

function respondsToVersion(probes: ResolutionProbes, path: string, pathEnv: string): boolean {
  const output = probes.capture(path, ['--version'], {
    shell: isCmdShim(probes.isWindows, path),
    timeoutMs: IDENTITY_PROBE_TIMEOUT_MS,
    pathEnv,
  })
  // Output such as "qor 1.24.0" passes through its "1.24"; a bare "7" does not, nor does a null
  // output.
  return output !== null && /\d+\.\d+/.test(output)
}

/** For a search that the user didn't point at qor: another program may have that short name. */
export function resolveVerifiedQorBinary(probes: ResolutionProbes, pathEnv: string): string | null {
  for (const candidate of qorCandidates(probes, pathEnv)) {
    if (respondsToVersion(probes, candidate, pathEnv)) return candidate
  }
  return null
}

export function resolveQorOverride(probes: ResolutionProbes, path: string): string | null {
  // A PowerShell script is replaced by its neighbour: C:\npm\qor.ps1 becomes the folder C:\npm,
  // where qor.cmd is tried before qor.exe.
  if (probes.isWindows && /\.ps1$/i.test(path)) {
    return resolveQorOverride(probes, pathsOf(probes).dirname(path))
  }
  if (!probes.isDirectory(path)) return probes.exists(path) ? path : null
  return qorShimCandidates(probes, path).find((file) => isUsableFile(probes, file)) ?? null
}
