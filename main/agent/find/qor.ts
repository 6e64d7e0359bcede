/*
 * Finds the qor executable, either by searching or from a path the user gave. A search draws on
 * one lazy stream of candidates: PATH first, then well-known folders, then npm's global prefix.
 * One resolver takes the first candidate as it is, the other runs each until one answers with a
 * version. A given path skips that stream and is never run here.
 */
import { npmGlobalPrefix } from './locations'
import { firstUsableFile, homeOf, isUsableFile, pathsOf, type ResolutionProbes } from './probes'
import { isCmdShim, whichInPath } from './search-path'

const IDENTITY_PROBE_TIMEOUT_MS = 5000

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
    // The npm folders list only `qor.exe`; a `qor.cmd` is found through PATH or npm's own prefix
    // instead.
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
async function* qorCandidates(probes: ResolutionProbes, pathEnv: string): AsyncGenerator<string> {
  // The same file may be yielded again by a later step, as nothing removes duplicates.
  const onPath = await whichInPath(probes, 'qor', pathEnv)
  if (onPath) yield onPath
  yield* usableFiles(probes, fixedQorLocations(probes))
  const prefix = await npmGlobalPrefix(probes, pathEnv)
  if (prefix) yield* usableFiles(probes, qorShimCandidates(probes, prefix))
}

async function* usableFiles(probes: ResolutionProbes, paths: string[]): AsyncGenerator<string> {
  for (const path of paths) if (await isUsableFile(probes, path)) yield path
}

export async function resolveQorBinary(
  probes: ResolutionProbes,
  pathEnv: string,
): Promise<string | null> {
  // Returning here ends the generator, so npm is not started when an earlier step has a match.
  for await (const candidate of qorCandidates(probes, pathEnv)) return candidate
  return null
}

async function respondsToVersion(
  probes: ResolutionProbes,
  path: string,
  pathEnv: string,
): Promise<boolean> {
  const output = await probes.capture(path, ['--version'], {
    shell: isCmdShim(probes.isWindows, path),
    timeoutMs: IDENTITY_PROBE_TIMEOUT_MS,
    pathEnv,
  })
  // Needs two numbers joined by a dot: `qor 1.4.0` passes, `qor 2` does not. A failed, silent or
  // timed-out run gives null and is refused.
  return output !== null && /\d+\.\d+/.test(output)
}

/**
 * For automatic detection: checks that the file is the agent, as another program may be named qor.
 */
export async function resolveVerifiedQorBinary(
  probes: ResolutionProbes,
  pathEnv: string,
): Promise<string | null> {
  for await (const candidate of qorCandidates(probes, pathEnv)) {
    if (await respondsToVersion(probes, candidate, pathEnv)) return candidate
  }
  return null
}

export async function resolveQorOverride(
  probes: ResolutionProbes,
  path: string,
): Promise<string | null> {
  // A PowerShell script stands for its folder: `C:\npm\qor.ps1` becomes `C:\npm`, where `qor.cmd`
  // is tried before `qor.exe`.
  if (probes.isWindows && /\.ps1$/i.test(path)) {
    return resolveQorOverride(probes, pathsOf(probes).dirname(path))
  }
  if (await probes.isDirectory(path)) {
    return firstUsableFile(probes, qorShimCandidates(probes, path))
  }
  return (await probes.exists(path)) ? path : null
}
