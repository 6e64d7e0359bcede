import { stat } from 'node:fs'

// Each file call keeps one of Node's four threads until it is answered, which a drive out of reach
// never does. Their number is settled too early for a program to change its own.
const VARIABLE = 'UV_THREADPOOL_SIZE'
const ENOUGH = '64'

/** The environment to start the application in. */
export const withFileThreads = (env) => ({ [VARIABLE]: ENOUGH, ...env })

/** For the started application: its agents, terminals and hooks get the usual number. */
export function forgetFileThreads(env) {
  // At the latest with this call the threads are there.
  stat(process.execPath, () => {})
  if (env[VARIABLE] === ENOUGH) delete env[VARIABLE]
}
