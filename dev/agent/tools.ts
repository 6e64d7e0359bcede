/*
 * Provides the built-in tools for files, searches and the shell behind one signature: untyped
 * input and a context go in, a text outcome comes out. That lets a caller pick them by name from
 * the table of its engine. Paths are resolved against the context's folder, and required texts are
 * checked before use. Wrong input and file errors are thrown, while a command with a failing exit
 * code returns an outcome marked as an error. Both searches yield their matches one by one to a
 * shared collector, which ends them at a limit.
 */
import { isUtf8 } from 'node:buffer'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, relative, resolve } from 'node:path'
import type { AgentContext } from '../../resources/agent-extensions/src/interface'
import { isNamed, searchable, walk } from './files'
import type { ToolOutcome } from './run'
import type { Engine } from './session-folder'
import { runShell } from './shell'

export interface ToolContext extends AgentContext {
  onProgress(text: string): void
}

type Input = Record<string, unknown>
export type Tool = (input: Input, context: ToolContext) => Promise<ToolOutcome>

const MAX_LINES = 2000
const MAX_MATCHES = 200

/**
 * Only the type is checked, so an empty text passes; a number is refused, not converted.
 */
function text(input: Input, name: string): string {
  const value = input[name]
  if (typeof value !== 'string') throw new Error(`The tool needs the text "${name}"`)
  return value
}

/**
 * An absolute path takes the place of cwd, a relative one is joined to it.
 */
const pathOf = (input: Input, { cwd }: ToolContext) => resolve(cwd, text(input, 'path'))
const folderOf = (input: Input, { cwd }: ToolContext) => resolve(cwd, String(input.path ?? '.'))

const read: Tool = async (input, context) => {
  const lines = (await readFile(pathOf(input, context), 'utf8')).split('\n')
  const start = Math.max(Number(input.offset ?? 1), 1) - 1
  const end = start + Number(input.limit ?? MAX_LINES)
  const shown = lines.slice(start, end).join('\n')
  const left = lines.length - end
  if (left <= 0) return { text: shown }
  const note = `[${left} more ${left === 1 ? 'line' : 'lines'} in file. Use offset=${end + 1} to go on.]`
  return { text: `${shown}\n\n${note}` }
}

const ls: Tool = async (input, context) => {
  const entries = await readdir(folderOf(input, context), { withFileTypes: true })
  const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name))
  return { text: names.sort().join('\n') || '(empty folder)' }
}

/** Joins what a search yields, up to the number that is still of use. */
async function collect(matches: AsyncIterable<string>, none: string): Promise<ToolOutcome> {
  const found: string[] = []
  for await (const match of matches) {
    // Looking before adding means that the note appears only if there is a match number 201.
    // Leaving the loop also closes the generator, which ends the walk through the folders.
    if (found.length === MAX_MATCHES) {
      found.push(`[Only the first ${MAX_MATCHES} are shown]`)
      break
    }
    found.push(match)
  }
  return { text: found.join('\n') || none }
}

/**
 * Not being async, it throws at the call itself if the pattern is missing. The toolbox calls it
 * within an async method, so there it becomes a rejection like that of the other tools.
 */
const find: Tool = (input, context) => {
  const pattern = text(input, 'pattern')
  const folder = folderOf(input, context)
  async function* matches() {
    for await (const path of walk(folder, context.signal)) {
      if (isNamed(path, folder, pattern)) yield relative(context.cwd, path)
    }
  }
  return collect(matches(), 'No files found')
}

const grep: Tool = (input, context) => {
  const pattern = text(input, 'pattern').toLowerCase()
  async function* matches() {
    for await (const path of walk(folderOf(input, context), context.signal)) {
      // A file that can't be read counts as one without lines, so that it doesn't end the whole
      // search.
      const lines = (await searchable(path).catch(() => null))?.split('\n') ?? []
      for (const [index, line] of lines.entries()) {
        // The pattern is plain text and not a regular expression; both sides are in lower case, so
        // case doesn't matter.
        if (!line.toLowerCase().includes(pattern)) continue
        // Lines count from 1 as in the tool read, whose offset can take the number as it is.
        yield `${relative(context.cwd, path)}:${index + 1}: ${line.trim().slice(0, 200)}`
      }
    }
  }
  return collect(matches(), 'No matches found')
}

const edit: Tool = async (input, context) => {
  const path = pathOf(input, context)
  const [oldText, newText] = [text(input, 'oldText'), text(input, 'newText')]
  const bytes = await readFile(path)
  // What no text can hold would be lost with the first change.
  if (!isUtf8(bytes)) throw new Error('The file is not UTF-8 text')
  const before = bytes.toString('utf8')
  // Splitting gives one part more than there are matches: "a" in "a,b,a" gives three parts, thus 2
  // times, and is refused. An empty old text would split between all characters and counts as 0.
  const times = oldText ? before.split(oldText).length - 1 : 0
  if (times !== 1) throw new Error(`The old text stands ${times} times in the file, not once`)
  // As a function's result the new text is put in literally; given as a string, sequences such as
  // $& in it would be replaced.
  await writeFile(
    path,
    before.replace(oldText, () => newText),
  )
  return { text: `Edited ${text(input, 'path')}` }
}

const write: Tool = async (input, context) => {
  const path = pathOf(input, context)
  const content = text(input, 'content')
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, content)
  return { text: `Wrote ${Buffer.byteLength(content)} bytes to ${text(input, 'path')}` }
}

const bash: Tool = async (input, { cwd, signal, onProgress }) => {
  const { output, exitCode, cancelled } = await runShell(
    text(input, 'command'),
    cwd,
    signal,
    onProgress,
  )
  // This comes before the exit code is looked at, so that a stopped command is thrown as an error
  // and not returned as an outcome.
  if (cancelled) throw new Error('Stopped')
  if (exitCode === 0) return { text: output || '(no output)' }
  return { text: `${output}\nThe command ended with exit code ${exitCode}`.trim(), isError: true }
}

const COMMON = { read, bash, edit, write, grep }

/**
 * The keys are the names under which the toolbox registers the tools; an extension's tool of the
 * same name replaces the one from here.
 */
export const BUILT_IN_TOOLS: Record<Engine, Record<string, Tool>> = {
  vell: { ...COMMON, find, ls },
  qor: { ...COMMON, glob: find },
}
