import './home.css'
import { FolderOpen, FolderTree, ListPlus, MessageSquarePlus } from 'lucide-react'
import type { ReactNode } from 'react'
import logo from '../../../resources/icons/icon.svg?inline'
import { PRODUCT_NAME } from '../../controls/product'
import { type Run, useBusy } from '../../controls/use-busy'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'
import { pickFolder } from '../composer/project-picker/choose-project'
import { StartError } from '../status/start-error'
import { HomeTools } from './home-tools'
import { openFolder, reviveAgent, startSession } from './open-work'
import { Summary } from './summary'

/** The ways into work, and what has been done lately. */
export function HomeScreen() {
  const { t } = useTranslation()
  const { isBusy, run } = useBusy()
  return (
    <div className="home" inert={isBusy}>
      <div className="home-column">
        <StartError onRetry={() => run(reviveAgent())} />
        <header className="home-header">
          <img src={logo} alt="" />
          <div>
            <h1>{PRODUCT_NAME}</h1>
            <p className="muted">{t('home.subtitle')}</p>
          </div>
        </header>
        <QuickActions run={run} />
        <HomeTools />
        <Summary />
      </div>
    </div>
  )
}

function QuickActions({ run }: { run: Run }) {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const workspace = useAppStore((state) => state.activeWorkspace)
  const setTaskLauncherOpen = useAppStore((state) => state.setTaskLauncherOpen)
  const setLinkedTaskDialog = useAppStore((state) => state.setLinkedTaskDialog)

  async function chooseFolder() {
    const folder = await pickFolder().catch(() => null)
    if (folder) await run(openFolder(folder))
  }

  return (
    <div className="home-actions">
      <QuickAction
        icon={<FolderOpen />}
        title={t('home.actions.openFolder.title')}
        description={t('home.actions.openFolder.description')}
        onClick={chooseFolder}
      />
      <QuickAction
        icon={<MessageSquarePlus />}
        title={t('common.newSession')}
        description={
          workspace
            ? t('home.actions.newSession.inWorkspace', { project: workspace.name })
            : t('home.actions.newSession.pickFolderFirst')
        }
        onClick={() => (workspace ? run(startSession(workspace.id)) : chooseFolder())}
      />
      <QuickAction
        isAccented
        icon={<ListPlus />}
        title={t('home.actions.newTask.title')}
        description={t('home.actions.newTask.description', { agent })}
        onClick={() => setTaskLauncherOpen(true)}
      />
      <QuickAction
        icon={<FolderTree />}
        title={t('home.actions.linkedTask.title')}
        description={t('home.actions.linkedTask.description')}
        onClick={() => setLinkedTaskDialog({ view: 'start' })}
      />
    </div>
  )
}

function QuickAction({
  icon,
  title,
  description,
  isAccented = false,
  onClick,
}: {
  icon: ReactNode
  title: string
  description: string
  isAccented?: boolean
  onClick: () => void
}) {
  return (
    <button
      type="button"
      className={`home-action${isAccented ? ' home-action-accented' : ''}`}
      onClick={onClick}
    >
      {icon}
      <strong>{title}</strong>
      <span className="muted small">{description}</span>
    </button>
  )
}
