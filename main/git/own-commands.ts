import { isUtf8 } from 'node:buffer'
import { realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { exists } from '../base/exists'
import { mapWithConcurrency } from '../base/map-with-concurrency'

/** Runs git and answers its output, a character for each byte; empty where it finds nothing. */
export type AskGit = (args: string[], cwd: string) => Promise<string>

const SUBMODULES_AT_ONCE = 4
const LIST_SETTINGS = ['config', '-z', '--show-scope', '--list']
const LIST_INDEX = ['ls-files', '-z', '--stage', '--full-name', '--', ':/']
/** The scope, the key and, unless the key stands alone, the value. */
const SETTING = /([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g
const SUBMODULE_ROW = /\0(?:160000) [^\t]*\t([^\0]*)/g
const USERS_SCOPES = ['system', 'global', 'command']
const COMMAND_KEY = /^filter\..*\.(clean|smudge|process)$/is
/** What `git lfs install --local` writes, in the forms of its releases. */
const STANDARD_LFS_COMMAND = /^git[- ]lfs (clean|smudge|filter-process)( --skip)?( --)?( %f)?$/
/**
 * LFS takes each printed line for a setting, also one inside a value, and finds its transfer programs
 * anywhere in a key, with any character (of up to four bytes) for the dots.
 */
const LFS_COMMAND = /lfs(\.extension\.|[^\n]{1,4}customtransfer)[^\n]*/i
/** A file of the working tree, from which LFS takes transfer programs too. */
const LFS_FILE = '.lfsconfig'
const LFS_FILE_ROW = /\t\.lfsconfig\0/i

const bytesOf = (text: string) => Buffer.from(text, 'latin1')

const lfsCommandIn = (settings: string): string | null => {
  const [command] = LFS_COMMAND.exec(settings) ?? []
  return command === undefined ? null : bytesOf(command).toString()
}

function ownCommandIn(settings: string): string | null {
  for (const [, scope = '', key = '', value = ''] of settings.matchAll(SETTING)) {
    if (USERS_SCOPES.includes(scope)) continue
    const isOwnFilter = COMMAND_KEY.test(key) && value && !STANDARD_LFS_COMMAND.test(value)
    const command = isOwnFilter ? bytesOf(value).toString() : lfsCommandIn(`${key}=${value}`)
    if (command !== null) return command
  }
  return null
}

/**
 * The first command for a filter, or for LFS, that a repository's own configuration names, or that of
 * a checked-out submodule. Git starts a filter merely to tell whether a file has changed.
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
    const hasLfsFile = LFS_FILE_ROW.test(index)
    if (command !== null || (submodules.length === 0 && !hasLfsFile)) return command
    const top = (await ask([...place, 'rev-parse', '--show-toplevel'], cwd)).replace(/\r?\n$/, '')
    if (!top) return null
    const transfer = hasLfsFile ? await inLfsFile(top, cwd, place) : null
    if (transfer !== null) return transfer
    const found = await mapWithConcurrency(submodules, SUBMODULES_AT_ONCE, (path) =>
      inSubmodule(bytesOf(top + sep + path)),
    )
    return found.find((other) => other !== null) ?? null
  }

  async function inLfsFile(top: string, cwd: string, place: string[]): Promise<string | null> {
    const file = join(bytesOf(top).toString(), LFS_FILE)
    const source = (await exists(file)) ? ['--file', file] : ['--blob', `:${LFS_FILE}`]
    const settings = ask([...place, 'config', '--list', ...source], cwd)
    return lfsCommandIn(
      await settings.catch((error) => {
        // What git can't read is of no use to LFS either.
        if (typeof error.exitCode === 'number') return ''
        throw error
      }),
    )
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
