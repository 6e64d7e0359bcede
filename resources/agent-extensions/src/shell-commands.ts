import { slashes } from './permission-paths'

/** What may stand before a command of a line without being one. */
const KEYWORDS = new Set(['if', 'then', 'elif', 'else', 'while', 'until', 'do', '!', '{', 'coproc'])
const ASSIGNMENT_OR_REDIRECTION = /^(?:\w+\+?=|\d*[<>]+&?\S)/
const REDIRECTION = /^\d*(?:<|>>?)$/

/** Programs that run the command behind them, with their one-letter options that take a value. */
const RUNNERS: Record<string, string> = {
  ...{ sudo: 'CDRTUghprtu', doas: 'Cu', su: 'sg', env: 'CSu', nohup: '', setsid: '', eval: '' },
  ...{ time: 'fo', timeout: 'ks', nice: 'n', ionice: 'cnp', stdbuf: 'eio', watch: 'n', exec: 'a' },
  ...{ xargs: 'EILPadns', parallel: 'j', busybox: '', builtin: '', command: '' },
  ...{ sh: 'o', bash: 'Oo', dash: 'o', zsh: 'o', ksh: 'o' },
}
const BLANK = /\s/
const NUMBER = /^\d[\d.]*[smhd]?$/
/** `command -v` and its like only tell where a program is. */
const ASKS_ONLY = /^-[vV]$/

/** The program alone, as a rule names it: `"C:\\Git\\git.exe"` is `git`. */
const nameOf = (program: string) =>
  program
    .replace(/^.*[\\/]/s, '')
    .replace(/\.(?:exe|cmd)$/i, '')
    .toLowerCase()

/** Where the commands of one part begin, as positions in its list of words. */
function commandPositions(words: string[]): number[] {
  const found = new Set<number>()
  const seen = new Set<string>()
  const waiting: [position: number, runner: string][] = [[0, '']]
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const [at, runner] = next
    const word = words[at]
    const key = `${at} ${runner}`
    if (word === undefined || seen.has(key)) continue
    seen.add(key)
    const name = nameOf(word)
    const valued = RUNNERS[runner] ?? ''
    // It may be a line for that program, whatever it begins with.
    if (runner && BLANK.test(word)) found.add(at)
    if (runner && word.startsWith('-')) {
      if (runner === 'command' && ASKS_ONLY.test(word)) continue
      waiting.push([at + 1, runner])
      const isLong = word.startsWith('--') && !word.includes('=')
      if (isLong || valued.includes(word.at(-1) ?? '')) waiting.push([at + 2, runner])
    } else if (REDIRECTION.test(word)) {
      waiting.push([at + 2, runner])
    } else if (
      KEYWORDS.has(word) ||
      ASSIGNMENT_OR_REDIRECTION.test(word) ||
      (runner && NUMBER.test(word))
    ) {
      waiting.push([at + 1, runner])
    } else {
      found.add(at)
      if (Object.hasOwn(RUNNERS, name)) waiting.push([at + 1, name])
    }
  }
  return [...found]
}

const SEPARATORS = /[;&|\n\r()`]|\s-(?:exec|execdir|ok|okdir)\s/
const QUOTED = /"[^"\\]*(?:\\.[^"\\]*)*"|'[^']*'|\\./gs
const WHOLE_PART = new RegExp(`(?:${QUOTED.source}|[^;&|\\n\\r()\`])+`, 'gs')
const WHOLE_WORD = new RegExp(`(?:${QUOTED.source}|\\S)+`, 'gs')

function unquoted(stretch: string): string {
  if (stretch.startsWith('\\')) return stretch.slice(1)
  const inner = stretch.slice(1, -1)
  return stretch.startsWith('"') ? inner.replace(/\\(["\\])/g, '$1') : inner
}

/** Words as if there were no quotes. */
const looseWords = (part: string) =>
  part
    .replace(/["'\\]/g, '')
    .trim()
    .split(/\s+/)

/** Words as the shell reads them: a quoted stretch stays whole. */
const wholeWords = (part: string) =>
  (part.match(WHOLE_WORD) ?? []).map((word) => word.replace(QUOTED, unquoted))

const VALUED_BY_GIT =
  /^(?:-[Cc]|--(?:git-dir|work-tree|namespace|config-env|attr-source|shallow-file))$/
/** How far options are read that may or may not take the next word. */
const MAX_UNKNOWN_WORDS = 20

/**
 * Where the words behind a program may begin for a rule, which names no options before them:
 * `git -C folder push` is a `git push`. Git's own options are known; another program's are read
 * both with and without a value.
 */
function argumentPositions(program: string, words: string[]): number[] {
  const isGit = program === 'git'
  const found = new Set([0])
  const waiting = new Set([0])
  for (const at of waiting) {
    const word = words[at]
    if (word === undefined) continue
    if (!word.startsWith('-')) {
      found.add(at)
    } else if (isGit) {
      waiting.add(at + (VALUED_BY_GIT.test(word) ? 2 : 1))
    } else if (at < MAX_UNKNOWN_WORDS) {
      waiting.add(at + 1)
      if (!word.includes('=')) waiting.add(at + 2)
    }
  }
  return [...found]
}

/** No honest line comes near it; options that can be read in many ways would take all memory. */
const MAX_CHARS = 10_000_000

/**
 * Every command that a line may run, as plainly as a rule would name it: without quotes, tabs,
 * the program's folder, its first options and what only leads up to it. Quoted text is read both
 * ways: as one word, and taken apart, since it may be a line for another shell. Null for a line
 * with more readings than can be held.
 */
export function commandsIn(line: string): string[] | null {
  const commands = new Set<string>()
  // A line that ends with a backslash goes on in the next one, but not when it is a comment.
  const lines = new Set([line, line.replace(/\\\r?\n/g, ''), slashes(line)])
  let chars = 0
  for (const text of lines) {
    const looseParts = text.split(SEPARATORS)
    const parts = new Set([...looseParts, ...(text.match(WHOLE_PART) ?? [])])
    for (const words of [...looseParts.map(looseWords), ...[...parts].map(wholeWords)]) {
      for (const at of commandPositions(words)) {
        const program = words[at] ?? ''
        const name = nameOf(program)
        const rest = words.slice(at + 1)
        for (const start of argumentPositions(name, rest)) {
          const given = rest.slice(start)
          for (const called of new Set([program, name])) {
            const command = [called, ...given].join(' ')
            commands.add(command)
            chars += command.length
          }
          if (chars > MAX_CHARS) return null
        }
        if (BLANK.test(program)) lines.add(program)
      }
    }
  }
  return [...commands]
}
