import { homedir } from 'node:os'
import { basename, isAbsolute, join, relative, resolve } from 'node:path'
import {
  followedTarget,
  isFolder,
  leadsOut,
  realTarget,
  slashes,
  systemTarget,
  withoutStreams,
} from './permission-paths'
import { commandsIn } from './shell-commands'

/** One thing that a call touches, as the patterns of the rules are held against it. */
export interface Subject {
  /** As the user is asked about it. */
  text: string
  kind: 'command' | 'path' | 'input'
  /**
   * A deny rule counts when it matches any of these, all in lower case. Null when there are too
   * many to hold: then every one counts.
   */
  denyForms: string[] | null
  /** Allow rules have to match one form of each group. */
  allowForms: string[][]
  /** Holds more than its parts show: only a rule for exactly this text allows it. */
  opaque: boolean
  /** Most tools reach something else by this name: it can be denied, and needs no consent. */
  isRare?: boolean
  /** Of a path: where writing there leads. */
  targets?: string[]
  /** Of a path: the folders that the agent works in. None for a name such as "~/a". */
  projects?: string[]
  /** The names of those that hold it. */
  heldBy?: string[]
  /** In a worktree of ours: its folder and its project's, in lower case. */
  worktree?: string
  original?: string
  /** The repositories of a linked task that a path lies in. */
  repositories?: string[]
}

const COMMAND_KEYS = ['command', 'commands', 'cmd', 'script']
const PATH_KEYS = ['path', 'paths', 'file', 'files', 'filename', 'file_path', 'filepath']

/** The texts under some keys, however deep they lie: a call may edit several files. */
function textsOf(value: unknown, keys: string[], isNamed = false): string[] {
  if (typeof value === 'string') return isNamed ? [value] : []
  if (Array.isArray(value)) return value.flatMap((entry) => textsOf(entry, keys, isNamed))
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, entry]) =>
    textsOf(entry, keys, keys.includes(key.toLowerCase())),
  )
}

/** A path as a repository knows it, by its name and by where it leads; nothing if it lies outside. */
const formsWithin = (repository: string, named: string, target: string, known: string): string[] =>
  [
    relative(repository, named),
    relative(realTarget(repository), target),
    relative(systemTarget(repository), known),
  ]
    .filter((way) => !leadsOut(way))
    .map((way) => way || '.')

const lowerCase = (texts: string[]) => texts.map((text) => text.toLowerCase())
const asFolders = (names: string[]) => names.map((name) => (name || '.').replace(/\/?$/, '/'))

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
  // "./a" is a name like any other: a rule for ".*" doesn't mean it.
  const spelled = isAbsolute(path) ? named : slashes(path).replace(/^(?:\.\/+)+(?=.)/, '')
  const names = [spelled, named, fromHere, ...repositories.flatMap(within)].map(slashes)
  const forms = lowerCase([...new Set([...targets, ...names, ...names.map(withoutStreams)])])
  const projects = [cwd, ...repositories]
  const holding = projects.filter((folder) => !leadsOut(relative(systemTarget(folder), known)))
  return {
    text: isLink ? `${path} → ${target}` : path,
    kind: 'path',
    // To list or search a folder is to reach what it holds.
    denyForms: isFolder(known) ? [...forms, ...asFolders(forms)] : forms,
    allowForms: [allowForms],
    opaque: false,
    targets,
    projects: inHome(path, ['~']).length > 0 ? [] : projects,
    heldBy: asFolders(lowerCase([...holding, ...holding.map(systemTarget)].map(slashes))),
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
  const commands = commandsIn(command)
  return {
    text: command,
    kind: 'command',
    denyForms: commands && lowerCase([command.trim(), ...split(/[;&|\n\r(){}`]/), ...commands]),
    allowForms: split(/[;&|\n\r]/).map((part) => [part]),
    opaque: /[`<>]|\$[({[]/.test(command),
  }
}

/** A path in full that begins with one of the names for the home folder. */
function inHome(path: string, names: string[]): string[] {
  const [first = ''] = path.split(/[\\/]/, 1)
  return names.includes(first) ? [join(homedir(), path.slice(first.length))] : []
}

/** Some tools take a leading "~" for the home folder, some for a name: both places count. */
const placesOf = (path: string): string[] => [path, ...inHome(path, ['~'])]

/**
 * Where a path leads for a tool that knows more names of the home folder, or that leaves "link/.."
 * to the system, which follows the link first.
 */
function rarePlacesOf(path: string, cwd: string): string[] {
  const places = inHome(path, [`~${basename(homedir())}`, '$HOME', `\${HOME}`])
  if (!/(?:^|[\\/])\.\.(?:[\\/]|$)/.test(path)) return places
  const followed = followedTarget(isAbsolute(path) ? path : `${cwd}/${path}`)
  return followed === realTarget(resolve(cwd, path)) ? places : [...places, followed]
}

/** All that a call touches; each has to be allowed. */
export function subjectsOf(
  input: Record<string, unknown>,
  cwd: string,
  repositories: string[] = [],
): Subject[] {
  const paths = textsOf(input, PATH_KEYS)
  const subjects = [
    ...textsOf(input, COMMAND_KEYS).map(commandSubject),
    ...paths.flatMap(placesOf).map((path) => pathSubject(path, cwd, repositories)),
    ...paths
      .flatMap((path) => rarePlacesOf(path, cwd))
      .map((path) => ({ ...pathSubject(path, cwd, repositories), isRare: true })),
  ]
  if (subjects.length > 0) return subjects
  const text = JSON.stringify(input)
  return [
    { text, kind: 'input', denyForms: [text.toLowerCase()], allowForms: [[text]], opaque: false },
  ]
}
