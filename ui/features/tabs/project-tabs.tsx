import { Boxes, Folder, GitBranch } from 'lucide-react'
import type { Workspace } from '../../../shared/types/workspace'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { projectTabs } from '../../store/workspaces/project-tabs'
import { SessionRuntimeIndicator } from '../sessions/runtime-indicator'
import { Tab } from './tab'
import { tabLabel } from './tab-label'
import { useTabDrag } from './use-tab-drag'

const KIND_ICONS = { folder: Folder, worktree: GitBranch, repoSet: Boxes }

export function ProjectTabs({ isToolShown }: { isToolShown: boolean }) {
  const workspaces = useAppStore((state) => state.workspaces)
  const order = useAppStore((state) => state.projectTabOrder)
  const activeId = useAppStore((state) => state.activeWorkspace?.id)
  const { tabProps } = useTabDrag()
  return projectTabs(workspaces, order).map((workspace) => (
    <ProjectTab
      key={workspace.id}
      workspace={workspace}
      isCurrent={workspace.id === activeId && !isToolShown}
      isClosable={workspaces.length > 1}
      dragProps={tabProps(workspace.id)}
    />
  ))
}

function ProjectTab({
  workspace,
  isCurrent,
  isClosable,
  dragProps,
}: {
  workspace: Workspace
  isCurrent: boolean
  isClosable: boolean
  dragProps: object
}) {
  const { t } = useTranslation()
  const { id, path, kind } = workspace
  const activity = useAppStore((state) => state.workspaceActivity[id]?.state)
  const name = tabLabel(workspace)
  const KindIcon = KIND_ICONS[kind]
  const branch = kind === 'worktree' ? workspace.branch : undefined

  return (
    <Tab
      title={branch ? `${path}\n${branch}` : path}
      isCurrent={isCurrent}
      onOpen={() => void useAppStore.getState().activateWorkspace(id, { inChat: true })}
      onClose={() => void useAppStore.getState().removeWorkspace(id)}
      closeButton={
        isClosable
          ? kind === 'folder'
            ? {
                title: t('store.confirm.removeWorkspaceTitle'),
                label: t('workspaceTabs.removeWorkspaceAriaLabel', { name }),
              }
            : {
                title: t('store.confirm.closeTabLabel'),
                label: t('workspaceTabs.closeTabAriaLabel', { name }),
              }
          : undefined
      }
      {...dragProps}
    >
      <KindIcon />
      <span className="truncate">{name}</span>
      {activity && (
        <SessionRuntimeIndicator runtime={{ activity, status: 'running', engine: 'vell' }} />
      )}
    </Tab>
  )
}
