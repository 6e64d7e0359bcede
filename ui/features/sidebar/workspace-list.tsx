import { Check, FolderOpen, X } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { Workspace } from '../../../shared/types/workspace'
import { leaveFocusToComposer } from '../../controls/composer-focus'
import { IconButton } from '../../controls/icon-button'
import { StatusDot } from '../../controls/status-dot'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { formatPromptsWaiting } from '../../store/agent/dialogs'
import { workspaceActivityIndicator } from './background-activity'

export function WorkspaceList({
  openProject,
  close,
}: {
  openProject: () => void
  close: () => void
}) {
  const { t } = useTranslation()
  const workspaces = useAppStore((state) => state.workspaces)
  return (
    <ul className="workspace-list">
      {workspaces.map((workspace) => (
        <li key={workspace.id}>
          <WorkspaceRow
            workspace={workspace}
            isRemovable={workspaces.length > 1}
            onChosen={close}
          />
        </li>
      ))}
      <li>
        <button
          type="button"
          className="quiet"
          onClick={() => {
            close()
            openProject()
          }}
        >
          <FolderOpen />
          {t('sidebar.workspaceSwitcher.openProjectEllipsis')}
        </button>
      </li>
    </ul>
  )
}

function WorkspaceRow({
  workspace: { id, name, path, color },
  isRemovable,
  onChosen,
}: {
  workspace: Workspace
  isRemovable: boolean
  onChosen: () => void
}) {
  const { t } = useTranslation()
  const isActive = useAppStore((state) => state.activeWorkspace?.id === id)
  const waiting = useAppStore((state) => state.pendingPromptCounts[id] ?? 0)
  const activity = workspaceActivityIndicator(useAppStore((state) => state.workspaceActivity[id]))
  const activateWorkspace = useAppStore((state) => state.activateWorkspace)
  const removeWorkspace = useAppStore((state) => state.removeWorkspace)

  async function choose({ currentTarget }: MouseEvent) {
    const switcher = currentTarget.closest<HTMLElement>('.workspace-switcher')
    onChosen()
    if (await activateWorkspace(id)) leaveFocusToComposer(switcher)
  }

  return (
    <>
      <button type="button" className="quiet" title={path} aria-current={isActive} onClick={choose}>
        <span className="workspace-color" style={{ background: color }} />
        <span className="truncate">{name}</span>
        {isActive && <Check className="workspace-check" />}
        {!isActive && waiting > 0 && (
          <span className="badge warning" title={formatPromptsWaiting(waiting)}>
            {waiting}
          </span>
        )}
        {activity && <StatusDot {...activity} />}
      </button>
      {isRemovable && (
        <IconButton
          title={t('store.confirm.removeWorkspaceTitle')}
          className="on-hover"
          onClick={() => void removeWorkspace(id)}
        >
          <X />
        </IconButton>
      )}
    </>
  )
}
