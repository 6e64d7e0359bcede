import { readlinkSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { commandsIn } from './shell-commands'

/** One thing that a call touches, as the patterns of the rules are held against it. */
export interface Subject {
  /** As the user is asked about it. */
  text: string
  kind: 'command' | 'path' | 'input'
  /** A deny rule counts when it matches any of these. */
  denyForms: string[]
  /** Allow rules have to match one form of each group. */
  allowForms: string[][]
  /** Holds more than its parts show: only a rule for exactly this text allows it. */
  opaque: boolean
  /** Of a path: where writing there leads. */
  targets?: string[]
  /** The repositories of a linked task that a path lies in. */
  repositories?: string[]
}

const COMMAND_KEYS = ['command', 'commands', 'cmd', 'script']
const PATH_KEYS = ['path', 'paths', 'file', 'files', 'filename', 'file_path', 'filepath']
const MAX_LINKS = 40

/** The texts under some keys, however deep they lie: a call may edit several files. */
function textsOf(value: unknown, keys: string[], isNamed = false): string[] {
  if (typeof value === 'string') return isNamed ? [value] : []
  if (Array.isArray(value)) return value.flatMap((entry) => textsOf(entry, keys, isNamed))
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, entry]) =>
    textsOf(entry, keys, keys.includes(key.toLowerCase())),
  )
}

function linkAt(path: string): string | undefined {
  try {
    return readlinkSync(path)
  } catch {
    return undefined
  }
}

/** The file that a path leads to in the end, be it only the one that writing there would create. */
function realTarget(
  path: string,
  realPath: (path: string) => string = realpathSync,
  linksLeft = MAX_LINKS,
): string {
  try {
    return realPath(path)
  } catch {
    const parent = dirname(path)
    if (parent === path) return path
    const place = join(realTarget(parent, realPath, linksLeft), basename(path))
    const link = linksLeft > 0 ? linkAt(place) : undefined
    if (link === undefined) return place
    return realTarget(resolve(dirname(place), link), realPath, linksLeft - 1)
  }
}

export const slashes = (path: string) =>
  process.platform === 'win32' ? path.replaceAll('\\', '/') : path

/** Windows opens `.env` also as `.env::$DATA`, and so for folders. The colon of a drive stays. */
const withoutStreams = (path: string) =>
  process.platform === 'win32'
    ? path.replace(/(?<!^(?:[\\/]{2}[?.][\\/])?[a-z]):[^\\/]*/gi, '')
    : path

/** The same file under the one name that the system gives it: Windows knows `.git` as `GIT~1` too. */
export const systemTarget = (path: string): string =>
  process.platform === 'win32'
    ? realTarget(withoutStreams(path), realpathSync.native)
    : realTarget(path)

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

const leadsOut = (way: string) => way.split(sep)[0] === '..' || isAbsolute(way)

/** A path as a repository knows it, by its name and by where it leads; nothing if it lies outside. */
const formsWithin = (repository: string, named: string, target: string, known: string): string[] =>
  [
    relative(repository, named),
    relative(realTarget(repository), target),
    relative(systemTarget(repository), known),
  ]
    .filter((way) => !leadsOut(way))
    .map((way) => way || '.')

function pathSubject(path: string, cwd: string, repositories: string[]): Subject {
  const named = resolve(cwd, path)
  const target = realTarget(named)
  const [fromHere, realFromHere] = [relative(cwd, named), relative(realTarget(cwd), target)]
  const isLink = target !== named && realFromHere !== fromHere
  const allowForms = [realFromHere || '.', target].map(slashes)
  const known = systemTarget(named)
  const targets = [
    ...allowForms,
    ...[relative(systemTarget(cwd), known) || '.', known].map(slashes),
  ]
  const within = (repository: string) => formsWithin(repository, named, target, known)
  const names = [path, named, fromHere, ...repositories.flatMap(within)].map(slashes)
  const forms = [...new Set([...targets, ...names, ...names.map(withoutStreams)])]
  return {
    text: isLink ? `${path} → ${target}` : path,
    kind: 'path',
    // To list or search a folder is to reach what it holds.
    denyForms: isFolder(known) ? [...forms, ...forms.map((form) => `${form || '.'}/`)] : forms,
    allowForms: [allowForms],
    opaque: false,
    targets,
    repositories: repositories.filter((repository) => within(repository).length > 0),
  }
}

/**
 * A command line is taken apart wherever another command may begin, quoted or not: one part too
 * many only leads to a question.
 */
function commandSubject(command: string): Subject {
  const split = (separators: RegExp) =>
    command.split(separators).flatMap((part) => part.trim() || [])
  return {
    text: command,
    kind: 'command',
    denyForms: [command.trim(), ...split(/[;&|\n\r(){}`]/), ...commandsIn(command)],
    allowForms: split(/[;&|\n\r]/).map((part) => [part]),
    opaque: /[`<>]|\$[({[]/.test(command),
  }
}

/** Some tools take a leading "~" for the home folder, some for a name: both places count. */
const placesOf = (path: string): string[] =>
  /^~(?=$|[\\/])/.test(path) ? [path, join(homedir(), path.slice(1))] : [path]

/** All that a call touches; each has to be allowed. */
export function subjectsOf(
  input: Record<string, unknown>,
  cwd: string,
  repositories: string[] = [],
): Subject[] {
  const subjects = [
    ...textsOf(input, COMMAND_KEYS).map(commandSubject),
    ...textsOf(input, PATH_KEYS)
      .flatMap(placesOf)
      .map((path) => pathSubject(path, cwd, repositories)),
  ]
  if (subjects.length > 0) return subjects
  const text = JSON.stringify(input)
  return [{ text, kind: 'input', denyForms: [text], allowForms: [[text]], opaque: false }]
}
