import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { BUILD_RECORD, keepBuild } from './builds.js'
import { withFileThreads } from './file-threads.js'

/** Starts an application with the command of a shell. */
export function startApplication(shell, application, { env, ...options }) {
  const [command, ...switches] = shell
  const child = spawn(command, [...switches, application], {
    ...options,
    env: withFileThreads(env),
  })
  if (child.pid && existsSync(join(application, BUILD_RECORD))) keepBuild(application, child.pid)
  return child
}
