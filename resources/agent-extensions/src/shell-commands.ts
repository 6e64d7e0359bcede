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
    const name = word.slice(word.lastIndexOf('/') + 1)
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

/**
 * Every command that a line may run, as plainly as a rule would name it: without quotes, tabs,
 * the program's folder and what only leads up to it. Quoted text is read both ways: as one word,
 * and taken apart, since it may be a line for another shell.
 */
export function commandsIn(line: string): string[] {
  const commands = new Set<string>()
  const lines = new Set([line.replace(/\\\r?\n/g, ' ')])
  for (const text of lines) {
    const looseParts = text.split(SEPARATORS)
    const parts = new Set([...looseParts, ...(text.match(WHOLE_PART) ?? [])])
    for (const words of [...looseParts.map(looseWords), ...[...parts].map(wholeWords)]) {
      for (const at of commandPositions(words)) {
        const program = words[at] ?? ''
        const command = words.slice(at).join(' ')
        commands.add(command).add(command.slice(program.lastIndexOf('/') + 1))
        if (BLANK.test(program)) lines.add(program)
      }
    }
  }
  return [...commands]
}
