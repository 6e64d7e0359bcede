/*
 * Works out the folder in which an engine keeps the sessions of a working directory, and finds the
 * session file changed last in a folder. It only reads the disk and creates nothing.
 */
import { readdirSync, realpathSync, statSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { isAbsolute, join, relative, resolve } from 'node:path'

export type Engine = 'vell' | 'qor'

export function agentHome(engine: Engine): string {
  const own = process.env[engine === 'qor' ? 'QOR_CODING_AGENT_DIR' : 'VELL_CODING_AGENT_DIR']
  // An empty variable counts as unset.
  if (own) return own
  const home = process.env.HOME ?? process.env.USERPROFILE ?? ''
  return join(home, engine === 'qor' ? '.qor' : '.vell', 'agent')
}

const dashed = (path: string) => path.replace(/[/\\:]/g, '-')

function vellName(cwd: string): string {
  // Only the first slash is dropped: /home/me/app becomes --home-me-app--.
  return `--${dashed(cwd.replace(/^[/\\]/, ''))}--`
}

function realPath(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    // A path that does not exist cannot be resolved through links, so it is only made absolute.
    return resolve(path)
  }
}

function below(folder: string, path: string): string | null {
  const way = relative(folder, path)
  // The folder itself gives an empty string, not null, so callers must compare with null. On
  // Windows the way to another drive is absolute.
  return way.startsWith('..') || isAbsolute(way) ? null : way
}

function qorName(cwd: string): string {
  const path = realPath(cwd)
  const inHome = below(realPath(homedir()), path)
  // Home is tried before the temporary folder. There work/app becomes -work-app, and home itself
  // becomes a single dash.
  if (inHome !== null) return `-${dashed(inHome)}`
  const inTemp = below(realPath(tmpdir()), path)
  if (inTemp !== null) return inTemp ? `-tmp-${dashed(inTemp)}` : '-tmp'
  return vellName(path)
}

/** Where an agent keeps the sessions of a project. */
export function projectSessionFolder(engine: Engine, cwd: string): string {
  const name = engine === 'qor' ? qorName(cwd) : vellName(cwd)
  return join(agentHome(engine), 'sessions', name)
}

export function newestSession(folder: string): string | null {
  let newest: { path: string; time: number } | null = null
  let names: string[] = []
  try {
    names = readdirSync(folder)
  } catch {
    return null
  }
  for (const name of names) {
    if (!name.endsWith('.jsonl')) continue
    const path = join(folder, name)
    // A file that vanishes after the listing counts as time 0 instead of throwing.
    const time = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (!newest || time > newest.time) newest = { path, time }
  }
  return newest?.path ?? null
}
