import { resolve } from 'node:path'
import { exists } from '../base/exists'
import { gitValue } from './run-git'

/** What git leaves in its folder while it is in the middle of something. The first counts. */
export const GIT_OPERATION_MARKERS = [
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['BISECT_LOG', 'bisect'],
] as const

export async function activeGitOperation(cwd: string): Promise<string | null> {
  const args = GIT_OPERATION_MARKERS.flatMap(([marker]) => ['--git-path', marker])
  const paths = (await gitValue(['rev-parse', ...args], cwd)).split(/\r?\n/)
  const found = await Promise.all(paths.map((path) => exists(resolve(cwd, path))))
  return GIT_OPERATION_MARKERS[found.indexOf(true)]?.[1] ?? null
}
