import { readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { t } from '../../shared/i18n'
import { pathsEqual } from '../../shared/paths'
import { cutText } from '../../shared/text/cut-text'
import { visibleName } from '../../shared/text/visible-text'
import { isPathWithin } from '../base/confinement'
import { exists } from '../base/exists'
import { resolvedPath } from '../base/real-path'
import { canEnter } from '../base/silent-drive'
import { withoutCredentials } from '../base/without-credentials'
import { workspaceTrustStore } from '../settings/workspace-trust'
import { managedWorktreesDir } from '../workspaces/list/managed-worktrees'

const MAX_SHOWN_COMMAND_CHARS = 500

function showCommand(command: string): string {
  const shown = visibleName(withoutCredentials(command))
  const cut = cutText(shown, MAX_SHOWN_COMMAND_CHARS)
  return cut === shown ? shown : `${cut}…`
}

/** Git would have run something that the repository names: this command, or else a fetch. */
export class UntrustedRepositoryError extends Error {
  override readonly name = 'UntrustedRepositoryError'

  constructor(command?: string) {
    super(
      command === undefined
        ? t('errors.git.untrustedFetch')
        : t('errors.git.untrustedCommand', { command: showCommand(command) }),
    )
  }
}

/** For the `catch` of an answer that may be missing. A want of trust is still told. */
export const unlessUntrusted =
  <Value>(fallback: Value) =>
  (error: unknown): Value => {
    if (error instanceof UntrustedRepositoryError) throw error
    return fallback
  }

async function checkoutOf(folder: string): Promise<string | null> {
  for (let current = await resolvedPath(folder); ; current = dirname(current)) {
    if (await exists(join(current, '.git'))) return current
    if (dirname(current) === current) return null
  }
}

/** The git directory that all worktrees of a repository share, and with it their configuration. */
async function commonDirOf(checkout: string): Promise<string> {
  const read = (...path: string[]) => readFile(join(...path), 'utf8').catch(() => '')
  const [, named = '.git'] = /^gitdir: (.+)/.exec(await read(checkout, '.git')) ?? []
  const gitDir = resolve(checkout, named)
  return resolvedPath(resolve(gitDir, (await read(gitDir, 'commondir')).trim()))
}

/**
 * Whether git may run what the repository names. Beside a trusted workspace itself that holds for
 * the top of its checkout, where some of our commands run, and for the worktrees that we made of it.
 */
export async function isRepositoryTrusted(cwd: string): Promise<boolean> {
  if (workspaceTrustStore.isTrusted(cwd)) return true
  const folder = await resolvedPath(cwd)
  const isOurs = isPathWithin(folder, await resolvedPath(managedWorktreesDir()))
  const source = isOurs ? await commonDirOf(folder) : null
  const covers = async (trusted: string) => {
    if ((await canEnter(trusted)) === undefined) return false
    const checkout = await checkoutOf(trusted)
    if (checkout === null) return false
    if (pathsEqual(checkout, folder)) return true
    return source !== null && pathsEqual(await commonDirOf(checkout), source)
  }
  return (await Promise.all(workspaceTrustStore.folders().map(covers))).includes(true)
}
