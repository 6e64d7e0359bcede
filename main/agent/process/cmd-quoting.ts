// cmd.exe reads a command line before the program does, so an argument must survive both:
// % and ! are expanded even inside quotes and therefore stand outside them, behind a caret.

const UNPASSABLE = /[\0\r\n]/
const NEEDS_QUOTES = /[\s"%!^&|<>()]/
const PROGRAM_NEEDS_QUOTES = /[\s%!^&|<>()]/
const NATIVE_PROGRAM = /\.(exe|com)$/i

export interface Invocation {
  file: string
  args: string[]
}

function assertCmdPassable(value: string, role: 'argument' | 'program'): void {
  if (UNPASSABLE.test(value)) {
    throw new Error(
      `${role} contains characters that cannot be passed through cmd.exe: ${JSON.stringify(value)}`,
    )
  }
}

export function escapeCmdArg(arg: string): string {
  assertCmdPassable(arg, 'argument')
  if (arg && !NEEDS_QUOTES.test(arg)) return arg
  const quoted = arg.replace(/(\\*)(["%!]|$)/g, (_, slashes: string, special: string) => {
    const before = slashes + slashes
    if (special === '"') return `${before}""`
    return special ? `${before}"^${special}"` : before
  })
  return `"${quoted}"`
}

export function quoteCmdProgram(program: string): string {
  assertCmdPassable(program, 'program')
  if (program.includes('"')) {
    throw new Error(
      `program contains a quote and cannot be quoted as a cmd.exe program: ${JSON.stringify(program)}`,
    )
  }
  if (program && !PROGRAM_NEEDS_QUOTES.test(program)) return program
  if (NATIVE_PROGRAM.test(program)) return `"${program}"`
  return `"${program.replace(/[%!]/g, '"^$&"')}"`
}

/** Quotes program and arguments for cmd.exe when they go through it. */
export function escapeCmdSpawn(viaCmd: boolean, file: string, args: string[]): Invocation {
  if (!viaCmd) return { file, args: [...args] }
  return { file: quoteCmdProgram(file), args: args.map(escapeCmdArg) }
}

/** On the network or in WSL: cmd.exe can't work there, and silently goes to `C:\Windows` instead. */
export const isOutOfCmdReach = (folder: string): boolean => /^[\\/]{2}/.test(folder)

interface SpawnCommand extends Invocation {
  windowsVerbatimArguments: boolean
}

/** What `spawn` gets: the program itself, or cmd.exe with the quoted parts as one command line. */
export function toSpawnCommand(viaCmd: boolean, { file, args }: Invocation): SpawnCommand {
  if (!viaCmd) return { file, args, windowsVerbatimArguments: false }
  const line = [file, ...args].join(' ')
  return {
    file: process.env.ComSpec || 'cmd.exe',
    args: ['/d', '/s', '/c', `"${line}"`],
    windowsVerbatimArguments: true,
  }
}
