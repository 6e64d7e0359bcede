import { realpathSync } from 'node:fs'
import { basename, dirname, join, relative, resolve } from 'node:path'

/** What the patterns of the rules are held against. */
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
}

const COMMAND_KEYS = ['command', 'cmd', 'script']
const PATH_KEYS = ['path', 'file', 'filename', 'file_path', 'filepath']

function firstText(input: Record<string, unknown>, keys: string[]): string | undefined {
  return keys.map((key) => input[key]).find((value) => typeof value === 'string') as
    | string
    | undefined
}

/** The file that a path leads to in the end, links followed as far as there are folders. */
export function realTarget(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    const parent = dirname(path)
    return parent === path ? path : join(realTarget(parent), basename(path))
  }
}

const slashes = (path: string) => (process.platform === 'win32' ? path.replaceAll('\\', '/') : path)

function pathSubject(path: string, cwd: string): Subject {
  const named = resolve(cwd, path)
  const real = realTarget(named)
  const real_ = [relative(realTarget(cwd), real) || '.', real].map(slashes)
  return {
    text: path,
    kind: 'path',
    denyForms: [...real_, path, named, relative(cwd, named)].map(slashes),
    allowForms: [real_],
    opaque: false,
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
    denyForms: [command.trim(), ...split(/[;&|\n\r(){}`]/)],
    allowForms: split(/[;&|\n\r]/).map((part) => [part]),
    opaque: /[`<>]|\$\(/.test(command),
  }
}

export function subjectOf(input: Record<string, unknown>, cwd: string): Subject {
  const command = firstText(input, COMMAND_KEYS)
  if (command !== undefined) return commandSubject(command)
  const path = firstText(input, PATH_KEYS)
  if (path !== undefined) return pathSubject(path, cwd)
  const text = JSON.stringify(input)
  return { text, kind: 'input', denyForms: [text], allowForms: [[text]], opaque: false }
}
