/*
 * Shows the state of the agent: its process, its installation, its error and the current session.
 * AgentSection reads the process state and the install result from the store and passes the latter
 * down, while SessionRows reads the session for itself. Parts without data drop out, except for
 * the installation, which says that it is being checked.
 */
import { Brain, Cpu, Zap } from 'lucide-react'
import type { AgentInstallInfo } from '../../../shared/types/agent'
import { StatusDot } from '../../controls/status-dot'
import { useCopy } from '../../controls/use-copy'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import {
  processDot,
  processStatusLabel,
  resolutionSourceLabel,
  selectAgentLabel,
} from '../../store/labels'
import { findSessionPreview, getSessionTitle } from '../sessions/labels'
import { StatusRow, StatusSection } from './status-section'

export function AgentSection() {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const status = useAppStore((state) => state.vellStatus)
  const pid = useAppStore((state) => state.vellPid)
  const error = useAppStore((state) => state.vellError)
  const install = useAppStore((state) => state.agentInstallInfo)
  // The pid is compared with null, so only a missing one hides its label. The error is checked for
  // truth, so an empty text opens no box.
  return (
    <StatusSection title={t('status.agentSection.title', { agent })} icon={<Cpu />}>
      <StatusRow
        label={t('status.row.status')}
        value={
          <>
            <StatusDot {...processDot(status)} /> {processStatusLabel(status, t)}
            {pid !== null && <span className="muted"> {t('status.pidLabel', { pid })}</span>}
          </>
        }
      />
      <Installation install={install} />
      {error && <AgentError text={error} />}
      <SessionRows />
    </StatusSection>
  )
}

/**
 * Has three outcomes: no result yet, an agent that was found, and none found.
 */
function Installation({ install }: { install: AgentInstallInfo | null }) {
  const { t } = useTranslation()
  const label = t('status.row.agentInstall')
  // A null result is kept apart from one with found set to false, so the user isn't told that the
  // agent is missing while the check is still open.
  if (!install) return <StatusRow label={label} value={t('status.agentInstall.checking')} />
  const { found, version, source, script, rejectedOverride } = install
  // Version, source and path are shown just for an agent that was found, and a version that is
  // null gets a text of its own. The note on a rejected override stands outside that condition, so
  // it appears beside a found agent as well as a missing one.
  return (
    <>
      <StatusRow
        label={label}
        value={
          <>
            <StatusDot tone={found ? 'success' : 'error'} />{' '}
            {t(found ? 'status.agentInstall.detected' : 'status.agentInstall.notFound')}
          </>
        }
      />
      {found && (
        <>
          <StatusRow
            label={t('status.row.agentVersion')}
            value={version ?? t('status.agentInstall.unknownVersion')}
          />
          <StatusRow label={t('status.row.agentSource')} value={resolutionSourceLabel(source, t)} />
          <StatusRow
            label={t('status.row.agentPath')}
            value={<span className="status-long-path">{script}</span>}
          />
        </>
      )}
      {rejectedOverride && (
        <p className="notice warning small">
          {t('status.agentInstall.rejectedOverride', { path: rejectedOverride })}
        </p>
      )}
    </>
  )
}

/**
 * The pre element keeps the line breaks of the error, and the button copies the same text
 * unchanged. Its label follows isCopied from useCopy.
 */
function AgentError({ text }: { text: string }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy()
  return (
    <div className="notice error small status-error">
      <strong>{t('status.row.error')}</strong>
      <button type="button" className="link" onClick={() => void copy(text)}>
        {t(isCopied ? 'status.errorCopied' : 'status.errorCopy')}
      </button>
      <pre>{text}</pre>
    </div>
  )
}

function SessionRows() {
  const { t } = useTranslation()
  const session = useAppStore((state) => state.sessionState)
  // Runs before the check for a session, as hooks may not come after an early return. That is why
  // it has to cope with a null sessionState, for which it passes undefined as the file.
  const preview = useAppStore((state) =>
    findSessionPreview(state.sessionList, state.sessionState?.sessionFile),
  )
  if (!session) return null
  const { model, thinkingLevel, sessionId, sessionName } = session
  // Each row hangs on its own field, so a session without a model still shows its title. The
  // model's name falls back to its id when null or undefined, and String turns either into text.
  // The reasoning flag is compared with true, so other truthy values don't bring up the icon.
  return (
    <>
      {model && (
        <>
          <StatusRow
            label={t('status.row.model')}
            value={
              <>
                {String(model.name ?? model.id)} {model.reasoning === true && <Brain />}
              </>
            }
          />
          <StatusRow label={t('status.row.provider')} value={model.provider} />
        </>
      )}
      {thinkingLevel && (
        <StatusRow
          label={t('common.thinking')}
          value={
            <>
              <Zap /> {thinkingLevel}
            </>
          }
        />
      )}
      {sessionId && (
        <StatusRow
          label={t('status.row.session')}
          value={getSessionTitle(sessionName, sessionId, preview)}
        />
      )}
    </>
  )
}
