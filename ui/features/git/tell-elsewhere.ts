import { t } from '../../i18n'
import { useAppStore } from '../../store'
import { addFailure } from '../../store/chat/messages'

export const workspaceName = (workspaceId: string): string =>
  useAppStore.getState().workspaces.find(({ id }) => id === workspaceId)?.name ?? ''

/** The reason waits where the action was begun. The chat in front says that there is one. */
export function tellFailureElsewhere(
  key: 'conveyor.errors.failedElsewhere' | 'repoSets.ship.errors.failedElsewhere',
  workspaceId: string,
): void {
  addFailure(useAppStore.getState, t(key, { name: workspaceName(workspaceId) }))
}
