import './status-popover.css'
import { Activity, LoaderCircle, RefreshCw } from 'lucide-react'
import { version } from '../../../package.json'
import { StatusDot } from '../../controls/status-dot'
import { usePopover } from '../../controls/use-popover'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { processDot } from '../../store/labels'
import { AgentSection } from './agent-section'
import { ContextSection } from './context-section'
import { ExtensionSections } from './extension-sections'
import { TeamPackageSection } from './team-package-section'
import { type LoadedExtensions, useLoadedExtensions } from './use-loaded-extensions'
import { WorkspaceSection } from './workspace-section'

/** The button that shows whether the agent works, and the panel that says why. */
export function StatusPopover() {
  const { t } = useTranslation()
  const vellStatus = useAppStore((state) => state.vellStatus)
  const { loaded, isLoading, load } = useLoadedExtensions()
  const { root, isOpen, open, close } = usePopover()

  function show() {
    open()
    const { loadAgentInstallInfo, refreshTeamPackageStatus } = useAppStore.getState()
    void load()
    void loadAgentInstallInfo()
    void refreshTeamPackageStatus()
  }

  return (
    <div ref={root} className="status-popover">
      <button
        type="button"
        className="quiet"
        title={t('status.trigger.title')}
        aria-label={t('status.trigger.title')}
        aria-expanded={isOpen}
        onClick={isOpen ? close : show}
      >
        <StatusDot {...processDot(vellStatus)} />
        <Activity />
      </button>
      {isOpen && <StatusPanel loaded={loaded} isLoading={isLoading} />}
    </div>
  )
}

function StatusPanel({ loaded, isLoading }: { loaded: LoadedExtensions; isLoading: boolean }) {
  const { t } = useTranslation()
  const refreshSessionStats = useAppStore((state) => state.refreshSessionStats)
  const isEmpty = loaded.commands.length === 0 && loaded.skills.length === 0
  return (
    <section className="status-panel" aria-label={t('status.header.title')}>
      <header className="status-header">
        <Activity />
        <h2>{t('status.header.title')}</h2>
      </header>
      <div className="status-body">
        <AgentSection />
        <TeamPackageSection />
        <ContextSection />
        <WorkspaceSection />
        <ExtensionSections {...loaded} />
        {isLoading && (
          <p className="status-end">
            <LoaderCircle className="spinning" />
          </p>
        )}
        {!isLoading && isEmpty && (
          <p className="muted small status-end">{t('status.noExtensionsOrSkills')}</p>
        )}
      </div>
      <footer>
        <span className="muted small">v{version}</span>
        <button type="button" className="quiet" onClick={() => void refreshSessionStats()}>
          <RefreshCw />
          {t('common.refresh')}
        </button>
      </footer>
    </section>
  )
}
