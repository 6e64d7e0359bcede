/*
 * Defines the tour: what is gathered about a project, and the steps that draw their findings from
 * it. The files are listed once per pass, and the steps get that same list, so they must not
 * change it. The phases and the script's text are both derived from the list of steps. The order
 * of that list matters, since a run's records point to their steps by position.
 */
import { stat } from 'node:fs/promises'
import { basename, extname, relative } from 'node:path'
import { searchable, walk } from '../files'

const MAX_FILES = 2000
const MAX_LISTED = 5

export interface Project {
  name: string
  files: { path: string; name: string; bytes: number }[]
}

export interface Step {
  label: string
  phase: string
  prompt: string
  tool: string
  /** What it has found, and a sentence on that. */
  work(project: Project): Promise<{ result: unknown; said: string }>
}

export async function lookAt(cwd: string, signal: AbortSignal): Promise<Project> {
  const files: Project['files'] = []
  for await (const path of walk(cwd, signal)) {
    // A file that vanishes between the walk and this call is left out and doesn't count towards
    // the limit.
    const stats = await stat(path).catch(() => null)
    if (stats) files.push({ path, name: relative(cwd, path), bytes: stats.size })
    if (files.length === MAX_FILES) break
  }
  return { name: basename(cwd), files }
}

/**
 * What can't be read counts as empty, so that one file doesn't fail a whole step.
 */
const textOf = async (path: string) => (await searchable(path).catch(() => null)) ?? ''

/** A look at the project that changes nothing. The steps of a phase work side by side. */
export const STEPS: Step[] = [
  {
    label: 'count files',
    phase: 'Survey',
    prompt: 'Count the files of this project by their kind.',
    tool: 'find',
    async work({ files }) {
      const byKind: Record<string, number> = {}
      // "src/a.test.ts" counts as ".ts"; "Makefile" and ".gitignore" have no extension and go to
      // "other".
      for (const kind of files.map(({ name }) => extname(name) || 'other')) {
        byKind[kind] = (byKind[kind] ?? 0) + 1
      }
      return { result: { total: files.length, byKind }, said: `Files: **${files.length}**.` }
    },
  },
  {
    label: 'read the README',
    phase: 'Survey',
    prompt: 'Tell how the project introduces itself.',
    tool: 'read',
    async work({ files }) {
      // Names are relative to the project, so "README.md" at the top matches and "docs/README.md"
      // doesn't.
      const readme = files.find(({ name }) => /^readme\b/i.test(name))
      if (!readme) return { result: { hasReadme: false }, said: 'There is no README.' }
      // Splitting gives at least one part even for an empty text, so there is always a first line.
      // "## Title" becomes "Title".
      const firstLine = (await textOf(readme.path))
        .trim()
        .split('\n', 1)[0]!
        .replace(/^#+\s*/, '')
      return { result: { hasReadme: true, firstLine }, said: `It begins with "${firstLine}".` }
    },
  },
  {
    label: 'largest files',
    phase: 'Review',
    prompt: 'Name the largest files.',
    tool: 'ls',
    async work({ files }) {
      // The sorted copy leaves the shared list alone, which the other steps of this phase may be
      // going through at the same time.
      const largest = files.toSorted((a, b) => b.bytes - a.bytes).slice(0, MAX_LISTED)
      const said = largest.map(({ name, bytes }) => `- \`${name}\`: ${bytes} bytes`).join('\n')
      return { result: largest.map(({ name, bytes }) => ({ name, bytes })), said: said || 'None.' }
    },
  },
  {
    label: 'open ends',
    phase: 'Review',
    prompt: 'Find the files that are marked with TODO or FIXME.',
    tool: 'grep',
    async work({ files }) {
      const marked: string[] = []
      for (const { path, name } of files) {
        if (/\b(TODO|FIXME)\b/.test(await textOf(path))) marked.push(name)
      }
      return { result: marked, said: `Files with such a mark: **${marked.length}**.` }
    },
  },
  {
    label: 'summary',
    phase: 'Report',
    prompt: 'Sum up the project in a sentence.',
    tool: 'ls',
    async work({ name, files }) {
      const bytes = files.reduce((sum, file) => sum + file.bytes, 0)
      const said = `**${name}** holds ${files.length} files of ${bytes} bytes in all.`
      return { result: said, said }
    },
  },
]

/**
 * A set keeps the order of first entry, which gives Survey, Review, Report. The run goes through
 * the phases in this order.
 */
export const PHASES = [...new Set(STEPS.map(({ phase }) => phase))]

/** The tour waits for a "resume" before this one. */
export const PHASE_AFTER_PAUSE = 'Report'

/**
 * This is the text kept in a run's record; the work itself goes by the steps above. Labels and
 * prompts are put between single quotes as they are, so an apostrophe in one would end the quoted
 * text early.
 */
export const SCRIPT = PHASES.map((phase) =>
  [
    ...(phase === PHASE_AFTER_PAUSE ? ['await pause()'] : []),
    `await phase('${phase}', [`,
    ...STEPS.filter((step) => step.phase === phase).map(
      ({ label, prompt }) => `  agent('${label}', '${prompt}'),`,
    ),
    '])',
  ].join('\n'),
).join('\n\n')
