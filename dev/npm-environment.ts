import { execFile } from 'node:child_process'
import { basename, delimiter, dirname, join, sep } from 'node:path'
import { promisify } from 'node:util'
import { ROOT } from './root'

type Env = NodeJS.ProcessEnv

/** What describes npm's own run, and is never a setting of the user's. */
const OF_THE_RUN =
  /^(INIT_CWD|NODE|npm_(?!config_).*|npm_config_(global_prefix|local_prefix|npm_version|user_agent))$/
/** What npm sets from its configuration, unless the user has. */
const CONFIGURED = /^(npm_config_.*|COLOR|EDITOR)$/

const without = (env: Env, isDropped: (name: string) => boolean): Env =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !isDropped(name)))

/** The lines NAME=VALUE that npm gives a script when the user has set none of these variables. */
async function npmDefaults(env: Env): Promise<Set<string>> {
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [env.npm_execpath!, 'run', 'env'],
    {
      cwd: ROOT,
      env: without(env, (name) => CONFIGURED.test(name)),
      timeout: 10_000,
    },
  ).catch(() => ({ stdout: '' }))
  return new Set(stdout.split(/\r?\n/))
}

/** npm puts its build helper on the search path, and the tools of the checkout and all above it. */
function isNpmFolder(folder: string): boolean {
  if (basename(folder) === 'node-gyp-bin') return true
  if (!folder.endsWith(join(sep, 'node_modules', '.bin'))) return false
  return join(ROOT, sep).startsWith(join(dirname(dirname(folder)), sep))
}

/** The environment as the user had it before `npm start`: terminals and agents inherit it. */
export async function withoutNpmAdditions(env: Env): Promise<Env> {
  if (!env.npm_execpath) return env
  const defaults = await npmDefaults(env)
  const own = without(
    env,
    (name) =>
      OF_THE_RUN.test(name) ||
      // Whether npm's own output had colours.
      (name === 'COLOR' && /^[01]$/.test(env[name]!)) ||
      (CONFIGURED.test(name) && defaults.has(`${name}=${env[name]}`)),
  )
  for (const name of Object.keys(own).filter((key) => key.toUpperCase() === 'PATH')) {
    const folders = own[name]!.split(delimiter)
    own[name] = folders.filter((folder) => !isNpmFolder(folder)).join(delimiter)
  }
  return own
}
