import { posix } from 'node:path'
import { firstUsableFile, pathsOf, type ResolutionProbes } from './probes'

const DEFAULT_LOGIN_SHELL = '/bin/bash'
const SHELL_PATH_START = '__VELL_PATH_START__'
const SHELL_PATH_END = '__VELL_PATH_END__'
const SHELL_PROBE_TIMEOUT_MS = 5000
const DEFAULT_WINDOWS_PATHEXT = '.COM;.EXE;.BAT;.CMD'

/** Extracts the PATH between our markers from a login shell's output, ignoring any banner. */
export function parseShellPath(output: string): string | null {
  const start = output.indexOf(SHELL_PATH_START)
  if (start < 0) return null
  const from = start + SHELL_PATH_START.length
  const end = output.indexOf(SHELL_PATH_END, from)
  return end < 0 ? null : output.slice(from, end).trim() || null
}

async function loginShellPath(probes: ResolutionProbes, pathEnv: string): Promise<string | null> {
  const shell = probes.env.SHELL || DEFAULT_LOGIN_SHELL
  const value = posix.basename(shell) === 'fish' ? '(string join : $PATH)' : '"$PATH"'
  const command = `printf '%s%s%s' '${SHELL_PATH_START}' ${value} '${SHELL_PATH_END}'`
  const output = await probes.capture(shell, ['-i', '-l', '-c', command], {
    shell: false,
    timeoutMs: SHELL_PROBE_TIMEOUT_MS,
    pathEnv,
  })
  return output && parseShellPath(output)
}

export function mergePathEntries(base: string, added: string, delimiter: string): string {
  const entries = base.split(delimiter).filter(Boolean)
  const known = new Set(entries)
  for (const entry of added.split(delimiter)) {
    if (!entry || known.has(entry)) continue
    known.add(entry)
    entries.push(entry)
  }
  return entries.join(delimiter)
}

/** Our own PATH with what the user's login shell adds to it: a desktop start has only the system's. */
export async function searchPath(probes: ResolutionProbes): Promise<string> {
  const base = probes.env.PATH ?? ''
  if (probes.isWindows) return base
  const shellPath = await loginShellPath(probes, base)
  return shellPath === null ? base : mergePathEntries(base, shellPath, ':')
}

const isFixedEntry = (isWindows: boolean, entry: string) =>
  isWindows ? /^([a-z]:[\\/]|[\\/]{2})/i.test(entry) : entry.startsWith('/')

/** The first file that a command name stands for. Folders relative to the current one don't count. */
export function whichInPath(
  probes: ResolutionProbes,
  command: string,
  pathEnv: string,
): Promise<string | null> {
  const { isWindows } = probes
  const { delimiter, join } = pathsOf(probes)
  const extensions = isWindows
    ? (probes.env.PATHEXT || DEFAULT_WINDOWS_PATHEXT)
        .toLowerCase()
        .split(';')
        .filter((extension) => extension !== '.ps1')
    : ['']
  const candidates = pathEnv
    .split(delimiter)
    .map((entry) => (isWindows ? entry.replace(/^"(.*)"$/, '$1') : entry))
    .filter((entry) => isFixedEntry(isWindows, entry))
    .flatMap((entry) => extensions.map((extension) => join(entry, command + extension)))
  return firstUsableFile(probes, candidates)
}

/**
 * Whether only cmd.exe can run the file. PowerShell scripts are not among them: cmd.exe would
 * open them in an editor, so every search passes them over for the launchers beside them.
 */
export const isCmdShim = (isWindows: boolean, path: string): boolean =>
  isWindows && /\.(cmd|bat)$/i.test(path)
