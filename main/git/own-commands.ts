import { isUtf8 } from 'node:buffer'
import { realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { exists } from '../base/exists'
import { mapWithConcurrency } from '../base/map-with-concurrency'

/** Runs git and answers its output, a character for each byte; empty where it finds nothing. */
export type AskGit = (args: string[], cwd: string) => Promise<string>

const SUBMODULES_AT_ONCE = 4
const LIST_SETTINGS = ['config', '-z', '--show-scope', '--get-regexp', String.raw`^(filter|lfs)\.`]
const LIST_INDEX = ['ls-files', '-z', '--stage', '--full-name', '--', ':/']
/** The scope, the key and, unless the key stands alone, the value. */
const SETTING = /([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g
const SUBMODULE_ROW = /\0(?:160000) [^\t]*\t([^\0]*)/g
const USERS_SCOPES = ['system', 'global', 'command']
const COMMAND_KEY = /^(filter|lfs\.extension)\..*\.(clean|smudge|process)$/is
/** What `git lfs install --local` writes, in the forms of its releases. */
const STANDARD_LFS_COMMAND = /^git[- ]lfs (clean|smudge|filter-process)( --skip)?( --)?( %f)?$/

const bytesOf = (text: string) => Buffer.from(text, 'latin1')

function ownCommandIn(settings: string): string | null {
  for (const [, scope = '', key = '', command = ''] of settings.matchAll(SETTING)) {
    if (USERS_SCOPES.includes(scope) || !COMMAND_KEY.test(key) || !command) continue
    if (!STANDARD_LFS_COMMAND.test(command)) return bytesOf(command).toString()
  }
  return null
}

/**
 * The first filter command that a repository's own configuration names, or that of a checked-out
 * submodule. Git starts such a command merely to tell whether a file has changed.
 */
export function findOwnCommand(folder: string, ask: AskGit): Promise<string | null> {
  const visited = new Set<string>()

  async function inRepository(cwd: string, ...place: string[]): Promise<string | null> {
    // The index counts: git also enters submodules that `.gitmodules` doesn't list.
    const [settings, index] = await Promise.all([
      ask([...place, ...LIST_SETTINGS], cwd),
      ask([...place, ...LIST_INDEX], cwd),
    ])
    const command = ownCommandIn(settings)
    const submodules = [...`\0${index}`.matchAll(SUBMODULE_ROW)].map(([, path = '']) => path)
    if (command !== null || submodules.length === 0) return command
    const top = (await ask([...place, 'rev-parse', '--show-toplevel'], cwd)).replace(/\r?\n$/, '')
    if (!top) return null
    const found = await mapWithConcurrency(submodules, SUBMODULES_AT_ONCE, (path) =>
      inSubmodule(bytesOf(top + sep + path)),
    )
    return found.find((other) => other !== null) ?? null
  }

  async function inSubmodule(path: Buffer): Promise<string | null> {
    if (!isUtf8(path)) {
      // No program can be started in a folder of such a name, so what it holds stays unknown.
      const gitDir = Buffer.concat([path, Buffer.from(`${sep}.git`)])
      return realpath(gitDir).then(
        () => gitDir.toString(),
        () => null,
      )
    }
    if (!(await exists(join(path.toString(), '.git')))) return null
    const cwd = await realpath(path)
    if (visited.has(cwd)) return null
    visited.add(cwd)
    // As git itself enters it.
    return inRepository(cwd, '--git-dir=.git')
  }

  return inRepository(folder)
}
