import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parse } from 'dotenv'
import { appLog } from '../../base/app-log'
import { isMissing } from '../../base/exists'

const NO_CWD_EXE_SEARCH_VARIABLE = 'NoDefaultCurrentDirectoryInExePath'
const NO_CWD_EXE_SEARCH_VALUE = '1'
const RUN_AS_NODE_VARIABLE = 'ELECTRON_RUN_AS_NODE'

type Env = NodeJS.ProcessEnv

export function vellDotenvPath(home: string = homedir()): string {
  return join(home, '.vell', '.env')
}

/** The variables of the agents' environment file that `inherited` does not define. */
function readVellDotenv(path: string, inherited: Env): Record<string, string> {
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch (error) {
    if (isMissing(error)) return {}
    throw error
  }
  const variables: Record<string, string> = {}
  for (const [name, value] of Object.entries(parse(text))) {
    if (inherited[name] === undefined) variables[name] = value
  }
  return variables
}

export function loadVellDotenv(path: string = vellDotenvPath()): Record<string, string> {
  try {
    return readVellDotenv(path, process.env)
  } catch (error) {
    appLog.warn('vell', `Could not read ${path}`, error)
    return {}
  }
}

const isSearchVariable = (name: string) =>
  name.toLowerCase() === NO_CWD_EXE_SEARCH_VARIABLE.toLowerCase()

let addedSearchVariable = false

/**
 * Keeps the current folder out of Windows' search for programs, for the application and
 * the command interpreters it starts. Called once at start-up, before any child.
 */
export function disableCwdExecutableSearch(env: Env, platform: string): void {
  addedSearchVariable = platform === 'win32' && !Object.keys(env).some(isSearchVariable)
  if (addedSearchVariable) env[NO_CWD_EXE_SEARCH_VARIABLE] = NO_CWD_EXE_SEARCH_VALUE
}

/** A child sees that switch only when it is cmd.exe, or when the user had set it. */
export function childProcessEnv(viaCmd: boolean, env: Env): Env {
  if (viaCmd || !addedSearchVariable) return env
  return Object.fromEntries(Object.entries(env).filter(([name]) => !isSearchVariable(name)))
}

/** The environment of an agent run: the agents' environment file below `base`. */
export function buildVellRunEnv(
  needsShell: boolean,
  base: Env = process.env,
  appAsNode = false,
): Env {
  const env = { ...childProcessEnv(needsShell, { ...loadVellDotenv(), ...base }) }
  if (appAsNode) env[RUN_AS_NODE_VARIABLE] = '1'
  return env
}
