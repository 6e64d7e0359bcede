import type { Workspace } from '../../../shared/types/workspace'
import { t } from '../../i18n'
import type { ConfirmRequest } from '../views/confirm'

/** The question before a workspace goes; it says what happens to the files. */
export function confirmRemoval(id: string, workspace: Workspace | undefined): ConfirmRequest {
  const isTab = workspace?.kind === 'worktree' || workspace?.kind === 'repoSet'
  return {
    title: t(isTab ? 'store.confirm.closeTabLabel' : 'store.confirm.removeWorkspaceTitle'),
    message: t(`store.confirm.${messageKey(workspace)}`, { name: workspace?.name ?? id }),
    confirmLabel: t(isTab ? 'store.confirm.closeTabLabel' : 'common.remove'),
    cancelLabel: t('common.cancel'),
    danger: true,
  }
}

function messageKey(workspace: Workspace | undefined) {
  switch (workspace?.kind) {
    case 'repoSet':
      return workspace.linkedTask.mode === 'isolated'
        ? 'closeIsolatedLinkedTaskMessage'
        : 'closeInPlaceLinkedTaskMessage'
    case 'worktree':
      return workspace.managed === false
        ? 'closeUnmanagedWorktreeMessage'
        : 'closeManagedWorktreeMessage'
    default:
      return 'removeWorkspaceMessage'
  }
}
