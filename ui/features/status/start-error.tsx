import './start-error.css'
import { RefreshCw, Settings, TriangleAlert } from 'lucide-react'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'

/** Why the agent did not start, and the ways out. */
export function StartError({ onRetry }: { onRetry: () => void }) {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const error = useAppStore((state) => (state.vellStatus === 'error' ? state.vellError : null))
  const setCurrentView = useAppStore((state) => state.setCurrentView)
  if (!error) return null
  return (
    <div ref={bringIntoView} className="notice error start-error" role="alert">
      <TriangleAlert />
      <div>
        <strong>{t('home.errorBanner.couldntStart', { agent })}</strong>
        <pre>{error}</pre>
        <p className="muted small">{t('home.errorBanner.checkInstalled', { agent })}</p>
      </div>
      <span>
        <button type="button" onClick={onRetry}>
          <RefreshCw />
          {t('common.retry')}
        </button>
        <button type="button" onClick={() => setCurrentView('settings')}>
          <Settings />
          {t('common.settings')}
        </button>
      </span>
    </div>
  )
}

/** What was pressed in vain may be far below. */
function bringIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' })
}
