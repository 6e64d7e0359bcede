/*
 * Checks the quoting for cmd.exe by undoing it: small models of cmd.exe and of a Windows program's
 * argument parser read the quoted line back, and the value must come out as it went in. No real
 * cmd.exe is run, so the tests work on any system, but they prove only as much as the models
 * cover.
 */
import { expect, test } from 'vitest'
import { escapeCmdArg, quoteCmdProgram, toSpawnCommand } from './cmd-quoting'

/**
 * Stands for the expansion that comes before carets and quotes are looked at, so it must run
 * first. A name other than `PATH` stays as written.
 */
const expandPercent = (line: string) =>
  line.replace(/%([^%]+)%/g, (whole, name) => (name === 'PATH' ? 'EXPANDED' : whole))

/** How cmd.exe reads a line: carets escape outside quotes, operators there end the command. */
function readAsCmd(line: string): string {
  let quoted = false
  let out = ''
  for (let i = 0; i < line.length; i++) {
    const char = line[i]!
    if (char === '"') quoted = !quoted
    // The escaped character is consumed here, so a quote after a caret does not switch `quoted`.
    if (!quoted && char === '^') out += line[++i] ?? ''
    else if (!quoted && '&|<>()'.includes(char)) throw new Error(`operator ${char} in ${line}`)
    else out += char
  }
  return out
}

/** How a Windows program splits its command line. */
function splitArgv(line: string): string[] {
  const argv: string[] = []
  let at = 0
  while (at < line.length) {
    if (line[at] === ' ') {
      at++
      continue
    }
    let arg = ''
    let quoted = false
    while (at < line.length && (quoted || line[at] !== ' ')) {
      // Backslashes are special only before a quote: two of them and a quote give one backslash
      // and a quote that opens or closes, three give one backslash and a literal quote.
      const slashes = /^\\*/.exec(line.slice(at))![0].length
      at += slashes
      if (line[at] !== '"') {
        arg += '\\'.repeat(slashes)
        if (at < line.length && (quoted || line[at] !== ' ')) arg += line[at++]
        continue
      }
      arg += '\\'.repeat(slashes >> 1)
      at++
      if (slashes % 2) arg += '"'
      else if (quoted && line[at] === '"') {
        // A doubled quote inside quotes gives one quote, and the quoted part goes on.
        arg += '"'
        at++
      } else quoted = !quoted
    }
    // Pushed even when empty, so that `""` still counts as an argument.
    argv.push(arg)
  }
  return argv
}

const HARD_CASES = [
  '',
  'plain',
  'C:\\Users\\me\\',
  'C:\\My Files\\',
  'two words',
  'say "hi"',
  '"',
  '""',
  '\\"',
  'a\\\\"b\\',
  '%PATH%',
  '100% "%PATH%" sure!',
  '"%',
  '%"x',
  'end\\%',
  '"&calc&"',
  'a & b | c > d < e ^ f (g)',
  '!PATH!',
  'tab\there',
  'naïve 🙂 текст',
]

test.each(HARD_CASES)('%j reaches a shim and the program behind it unchanged', (value) => {
  // The second argument shows whether a value spills over into what follows it.
  const line = ['shim.cmd', escapeCmdArg(value), escapeCmdArg('last one')].join(' ')
  const once = readAsCmd(expandPercent(line))
  // The shim hands its arguments on in a line that cmd.exe reads again.
  expect(splitArgv(readAsCmd(once))).toEqual(['shim.cmd', value, 'last one'])
})

test.each([
  ['C:\\a\\vell.cmd', 'C:\\a\\vell.cmd'],
  ['C:\\100% a\\x.exe', '"C:\\100% a\\x.exe"'],
  ['C:\\100%\\vell!.cmd', '"C:\\100"^%"\\vell"^!".cmd"'],
])('program %j becomes %j', (program, quoted) => {
  expect(quoteCmdProgram(program)).toBe(quoted)
})

test('what cmd.exe cannot carry is refused', () => {
  expect(() => escapeCmdArg('a\nb')).toThrow(
    'argument contains characters that cannot be passed through cmd.exe: "a\\nb"',
  )
  expect(() => quoteCmdProgram('a"b.cmd')).toThrow(
    'program contains a quote and cannot be quoted as a cmd.exe program: "a\\"b.cmd"',
  )
})

// With `/s` cmd.exe strips just the first and last quote, so the inner `"y z"` keeps its own.
test('only a shim goes through cmd.exe, as one line', () => {
  const invocation = { file: 'a.cmd', args: ['x', '"y z"'] }
  expect(toSpawnCommand(true, invocation).args).toEqual(['/d', '/s', '/c', '"a.cmd x "y z""'])
  expect(toSpawnCommand(false, invocation)).toMatchObject(invocation)
})
