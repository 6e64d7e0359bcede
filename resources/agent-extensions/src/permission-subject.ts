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

function textsOf(input: Record<string, unknown>, keys: string[]): string[] {
  return keys.flatMap((key) => (typeof input[key] === 'string' ? [input[key]] : []))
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

export const slashes = (path: string) =>
  process.platform === 'win32' ? path.replaceAll('\\', '/') : path

function pathSubject(paths: string[], cwd: string): Subject {
  const targets = paths.map((path) => {
    const target = realTarget(resolve(cwd, path))
    return [relative(realTarget(cwd), target) || '.', target].map(slashes)
  })
  const asNamed = paths.flatMap((path) => [
    path,
    resolve(cwd, path),
    relative(cwd, resolve(cwd, path)),
  ])
  return {
    text: paths.join('\n'),
    kind: 'path',
    denyForms: [...targets.flat(), ...asNamed.map(slashes)],
    allowForms: targets,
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
  const commands = textsOf(input, COMMAND_KEYS)
  if (commands.length > 0) return commandSubject(commands.join('\n'))
  const paths = textsOf(input, PATH_KEYS)
  if (paths.length > 0) return pathSubject(paths, cwd)
  const text = JSON.stringify(input)
  return { text, kind: 'input', denyForms: [text], allowForms: [[text]], opaque: false }
}
