import './workspace-switcher.css'
import { ChevronDown, FolderPen, Layers, Pencil } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import type { Workspace } from '../../../shared/types/workspace'
import { useContextMenu } from '../../controls/context-menu'
import { NameField } from '../../controls/name-field'
import { StatusDot } from '../../controls/status-dot'
import { usePopover } from '../../controls/use-popover'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { countPromptsWaitingElsewhere } from '../../store/agent/dialogs'
import { summarizeBackgroundActivity } from './background-activity'
import { WorkspaceList } from './workspace-list'

/** The active workspace, the others below it on a click, and a sign of what happens there. */
export function WorkspaceSwitcher({ openProject }: { openProject: () => void }) {
  const { t } = useTranslation()
  const workspace = useAppStore((state) => state.activeWorkspace)
  const renameWorkspace = useAppStore((state) => state.renameWorkspace)
  const changeWorkspaceFolder = useAppStore((state) => state.changeWorkspaceFolder)
  const { root, isOpen, open, close } = usePopover({ staysOpen: true })
  // A key may show another workspace meanwhile; the name still belongs to this one.
  const [renamed, setRenamed] = useState<Workspace | null>(null)
  const menu = useContextMenu()

  function startRename() {
    close()
    setRenamed(workspace)
  }

  async function save(name: string) {
    if (renamed) await renameWorkspace(renamed.id, name)
    setRenamed(null)
  }

  async function changeFolder() {
    if (!workspace) return
    const title = t('dialogs.selectWorkspaceFolder.title')
    const folder = await window.vellDesktop.system.openDialog({ title }).catch(() => null)
    if (folder) await changeWorkspaceFolder(workspace.id, folder)
  }

  const showMenu = (event: MouseEvent) =>
    menu.show(event, [
      {
        id: 'rename',
        label: t('sidebar.workspaceMenu.rename'),
        icon: <Pencil />,
        disabled: !workspace,
        action: startRename,
      },
      {
        id: 'change-folder',
        label: t('sidebar.workspaceMenu.changeFolder'),
        icon: <FolderPen />,
        disabled: !workspace,
        action: changeFolder,
      },
    ])

  return (
    <div className="workspace-switcher" ref={root}>
      {renamed ? (
        <div className="workspace-rename">
          <Layers style={{ color: renamed.color }} />
          <NameField
            required
            name={renamed.name}
            placeholder={t('sidebar.workspaceSwitcher.namePlaceholder')}
            onSave={save}
            onCancel={() => setRenamed(null)}
          />
        </div>
      ) : (
        <button
          type="button"
          className="workspace-trigger"
          title={t('sidebar.workspaceSwitcher.triggerTitle')}
          aria-expanded={isOpen}
          onClick={isOpen ? close : open}
          onDoubleClick={startRename}
          onContextMenu={showMenu}
        >
          <Layers style={{ color: workspace?.color }} />
          <span className="workspace-names">
            <span className="truncate">
              {workspace?.name ?? t('sidebar.workspaceSwitcher.noWorkspace')}
            </span>
            {workspace && <span className="truncate muted small">{workspace.path}</span>}
          </span>
          <Elsewhere />
          <ChevronDown className="workspace-chevron" />
        </button>
      )}
      {isOpen && <WorkspaceList openProject={openProject} close={close} />}
      {menu.ContextMenuComponent}
    </div>
  )
}

function Elsewhere() {
  const { t } = useTranslation()
  const activeId = useAppStore((state) => state.activeWorkspace?.id)
  const activities = useAppStore((state) => state.workspaceActivity)
  const count = useAppStore((state) =>
    countPromptsWaitingElsewhere(state.pendingPromptCounts, activeId),
  )
  const activity = summarizeBackgroundActivity(activities, activeId)
  return (
    <>
      {activity && <StatusDot {...activity} />}
      {count > 0 && (
        <span
          className="badge warning"
          title={t('sidebar.promptsWaitingInOtherWorkspaces', { count })}
        >
          {count}
        </span>
      )}
    </>
  )
}
