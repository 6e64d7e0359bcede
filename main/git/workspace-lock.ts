import { t } from '../../shared/i18n'

const held = new Set<string>()

/**
 * Of what changes a workspace's repositories, one thing is done at a time and a second one fails at
 * once. The page can't see to that alone: it forgets what it has begun when another tab is shown.
 */
export async function withWorkspaceRepositories<Result>(
  workspaceId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  if (held.has(workspaceId)) throw new Error(t('conveyor.errors.operationInProgress'))
  held.add(workspaceId)
  try {
    return await work()
  } finally {
    held.delete(workspaceId)
  }
}
