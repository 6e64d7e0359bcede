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
const FILTER_KEY = /^filter\..*\.(clean|smudge|process)$/is
/**
 * What `git lfs install --local` writes, in the forms of its releases. The first ones wrote `git lfs`,
 * which can be an alias of the repository's where git-lfs is missing.
 */
const STANDARD_LFS_COMMAND = /^git-lfs (clean|smudge|filter-process)( --skip)?( --)?( %f)?$/
const CALL_OF_GIT = /\bgit(\.exe)?["']?\s/i
/** At this event alone git runs hooks merely to compare: it writes an index for that. */
const INDEX_HOOK = /^(hook\..*\.)event=post-index-change$/s
/**
 * LFS takes each printed line for a setting, also one inside a value, and finds its transfer programs
 * anywhere in a key, with any character for the dots. Its upper and lower case are those of Unicode,
 * where "ſ" is an "s" and "İ" an "i".
 */
const LFS_COMMAND = /lfs(\.extens[iİ]on\.|[^\n]customtransfer)[^\n]*/iu
/** At the checkout's top. From it LFS takes transfer programs too, even where git doesn't know it. */
const LFS_FILE = '.lfsconfig'
const LFS_FILE_ROW = /\t\.lfsconfig\0/
const LFS_FILE_BLOBS = [`:${LFS_FILE}`, `HEAD:${LFS_FILE}`].map((blob) => ['--blob', blob])
/** Answers the top and, if the last commit has that file, its id. */
const FIND_TOP = ['rev-parse', '--revs-only', '--show-toplevel', `HEAD:${LFS_FILE}`]
const FOUND_TOP = /^(.*?)\r?\n([0-9a-f]+\r?\n)?$/s

interface Setting {
  scope: string
  key: string
  value: string
}

const bytesOf = (text: string) => Buffer.from(text, 'latin1')

const lfsCommandIn = (settings: string): string | null =>
  LFS_COMMAND.exec(bytesOf(settings).toString())?.[0] ?? null

/** Where a repository can replace a part of what a filter or hook runs, even if that is the user's own. */
function calledSections({ key, value }: Setting): string[] {
  if (FILTER_KEY.test(key) && CALL_OF_GIT.test(value)) return ['alias.']
  return INDEX_HOOK.exec(`${key}=${value}`)?.slice(1) ?? []
}

/** Up to the first dot, as of an alias, and up to the last, as of a hook: the names may hold dots too. */
const sectionsOf = (key: string): string[] =>
  [key.indexOf('.'), key.lastIndexOf('.')].map((dot) => key.slice(0, dot + 1))

function ownCommandsIn(listed: string): string | null {
  const settings = [...listed.matchAll(SETTING)].map(
    ([, scope = '', key = '', value = '']): Setting => ({ scope, key, value }),
  )
  const called = new Set(settings.flatMap(calledSections))
  const commands = settings.flatMap(({ scope, key, value }) => {
    if (USERS_SCOPES.includes(scope)) return []
    const isFilter = FILTER_KEY.test(key) && value && !STANDARD_LFS_COMMAND.test(value)
    if (isFilter) return bytesOf(value).toString()
    const setting = `${key}=${value}`
    const isCalled = sectionsOf(key).some((section) => called.has(section))
    return isCalled ? bytesOf(setting).toString() : (lfsCommandIn(setting) ?? [])
  })
  return commands.join(', ') || null
}

/**
 * The commands that a repository's own configuration, or else that of a checked-out submodule, names for
 * what git starts merely to tell whether a file has changed: filters, LFS and certain hooks.
 */
export function findOwnCommand(folder: string, ask: AskGit): Promise<string | null> {
  const visited = new Set<string>()

  async function inRepository(cwd: string, ...options: string[]): Promise<string | null> {
    const git = (args: string[]) => ask([...options, ...args], cwd)
    // The index counts: git also enters submodules that `.gitmodules` doesn't list.
    const answers = [LIST_SETTINGS, LIST_INDEX, FIND_TOP].map(git)
    void Promise.allSettled(answers)
    // In this order, so that a damaged repository always fails alike: the user may have dismissed it.
    const [settings, index, place] = [await answers[0]!, await answers[1]!, await answers[2]!]
    const command = ownCommandsIn(settings)
    const [, top, committed] = FOUND_TOP.exec(place) ?? []
    if (command !== null || !top) return command
    const isLfsFileKnown = committed !== undefined || LFS_FILE_ROW.test(index)
    const transfer = await inLfsFile(bytesOf(top).toString(), isLfsFileKnown, git)
    if (transfer !== null) return transfer
    const submodules = [...`\0${index}`.matchAll(SUBMODULE_ROW)].map(([, path = '']) => path)
    const found = await mapWithConcurrency(submodules, SUBMODULES_AT_ONCE, (path) =>
      inSubmodule(bytesOf(top + sep + path)),
    )
    return found.find((other) => other !== null) ?? null
  }

  /** LFS looks for it in the working tree, else in the index, else in the last commit. */
  async function inLfsFile(
    top: string,
    isKnown: boolean,
    git: (args: string[]) => Promise<string>,
  ): Promise<string | null> {
    const file = join(top, LFS_FILE)
    const otherwise = isKnown ? LFS_FILE_BLOBS : []
    const sources = (await exists(file)) ? [['--file', file]] : otherwise
    const settings = sources.map((source) =>
      git(['config', '--includes', '--list', ...source]).catch((error) => {
        // What git can't read is of no use to LFS either.
        if (typeof error.exitCode === 'number') return ''
        throw error
      }),
    )
    return lfsCommandIn((await Promise.all(settings)).join('\n'))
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
