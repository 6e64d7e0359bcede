/*
 * Shows the current project with the controls to open or switch it and to start a session. Both
 * actions run as menu commands, so the buttons hold no logic of their own. Without a project the
 * new session button is disabled, and the tooltip and the line below it say so.
 */
import { FolderOpen, Plus } from 'lucide-react'
import { runMenuAction } from '../../commands/actions'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { WorkspaceSwitcher } from './workspace-switcher'

/**
 * Shared by the folder button and the workspace switcher, so both run the same command.
 */
const openProject = () => runMenuAction('menu:open-project')
/**
 * Exported because the empty list of recent sessions offers the same action.
 */
export const startNewSession = () => runMenuAction('menu:new-session')

export function ProjectSection() {
  const { t } = useTranslation()
  const project = useAppStore((state) => state.activeWorkspace?.name)
  // Compares with undefined instead of testing for truth, so a project with an empty name still
  // counts as open.
  const hasProject = project !== undefined
  return (
    <section className="sidebar-section">
      <div className="sidebar-caption">
        <h2>{t('common.project')}</h2>
        <IconButton
          title={t('sidebar.openProjectFolder.titleWithShortcut')}
          label={t('sidebar.openProjectFolder.ariaLabel')}
          onClick={openProject}
        >
          <FolderOpen />
        </IconButton>
      </div>
      <WorkspaceSwitcher openProject={openProject} />
      <button
        type="button"
        className="primary sidebar-new-session"
        disabled={!hasProject}
        title={t(
          hasProject
            ? 'sidebar.newSessionButton.titleWithShortcut'
            : 'sidebar.newSessionButton.titleNoProject',
        )}
        onClick={startNewSession}
      >
        <Plus />
        {t('sidebar.newSessionButton.label')}
        <kbd>{t('sidebar.newSessionButton.shortcutKbd')}</kbd>
      </button>
      <p className="truncate muted small sidebar-starts-in">
        {hasProject
          ? t('sidebar.newSessionButton.startsIn', { project })
          : t('sidebar.newSessionButton.openProjectToBegin')}
      </p>
    </section>
  )
}
