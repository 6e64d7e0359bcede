import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute } from 'node:path'
import { childProcessEnv, loadVellDotenv } from '../agent/process/run-environment'
import { expectAnswer } from '../base/silent-drive'
import { forgetCallersRepository } from '../git/run-git'

export const TERMINAL_TYPE = 'xterm-256color'

/** Meant for this application alone: they would lead another copy of us to the wrong folder. */
const NOT_FOR_SHELLS = /^VELL_(DESKTOP|SHELL)_/

export function buildTerminalEnv(): Record<string, string | undefined> {
  const inherited = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !NOT_FOR_SHELLS.test(name)),
  )
  forgetCallersRepository(inherited)
  return childProcessEnv(false, { ...loadVellDotenv(), ...inherited, TERM: TERMINAL_TYPE })
}

/** The user's shell. The pseudo-terminal would hide that it isn't there. */
export async function getShell(): Promise<string> {
  const { COMSPEC, SHELL } = process.env
  const shell = process.platform === 'win32' ? COMSPEC || 'powershell.exe' : SHELL || '/bin/bash'
  if (isAbsolute(shell)) await access(shell, constants.X_OK)
  return shell
}

export async function getCwd(cwd: string | undefined): Promise<string> {
  if (cwd) await expectAnswer(cwd)
  const stats = cwd ? await stat(cwd).catch(() => null) : null
  return cwd && stats?.isDirectory() ? cwd : homedir()
}
