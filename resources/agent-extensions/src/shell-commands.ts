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

/**
 * Every command that a line may run, as plainly as a rule would name it: without quotes, tabs,
 * the program's folder and what only leads up to it. Quoted text is taken apart too, since it may
 * be a line for another shell.
 */
export function commandsIn(line: string): string[] {
  return line
    .replace(/\\\r?\n/g, ' ')
    .split(SEPARATORS)
    .flatMap((part) => {
      const words = part
        .replace(/["'\\]/g, '')
        .trim()
        .split(/\s+/)
      return commandPositions(words).flatMap((at) => {
        const command = words.slice(at).join(' ')
        const [program = ''] = command.split(' ', 1)
        const folder = program.lastIndexOf('/') + 1
        return folder > 0 ? [command, command.slice(folder)] : [command]
      })
    })
}
