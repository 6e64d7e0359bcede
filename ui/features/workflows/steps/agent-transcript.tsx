/*
 * Shows one step of a run: its prompt, the recorded entries, and its result. Counts before and
 * after the entries say how many were left out on either side. When the transcript comes from the
 * run's own history, the head also offers to switch on the saving of agent sessions. That offer
 * keeps its own state and talks to the desktop bridge directly.
 */
import './steps.css'
import { ArrowLeft } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import type { WorkflowAgentDetail } from '../../../../shared/types/workflows'
import { IconButton } from '../../../controls/icon-button'
import { MoreItems } from '../../../controls/more-items'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { boundAccents } from '../../../model/messages/bounded-accents'
import { useAppStore } from '../../../store'
import { selectAgentLabel } from '../../../store/labels'
import { leaveFocusToPanel } from '../panel-hooks'
import { WorkflowCopyButton } from '../parts'
import { WorkflowResult } from '../result/workflow-result'
import { HistoryEntry } from './history-entry'

/**
 * Declared as const so that the values stay literal types, which typed translation keys need. Each
 * possible transcriptSource must have an entry, as the subtitle looks it up without a fallback.
 */
const TRANSCRIPT_SOURCE_KEYS = {
  'persisted-session': 'workflows.transcript.sourceFullSession',
  'run-history': 'workflows.transcript.sourceCapturedHistory',
  none: 'workflows.transcript.sourceNone',
} as const

export function AgentTranscript({
  agent,
  onBack,
}: {
  agent: WorkflowAgentDetail
  onBack: () => void
}) {
  const { t } = useTranslation()
  const { label, prompt, history, resultText, transcriptSource } = agent
  // Absent counts mean that nothing was left out on that side.
  const { earlierEntries = 0, laterEntries = 0 } = agent
  const subtitle = t('workflows.transcript.subtitle', {
    phase: agent.phase ?? t('workflows.transcript.defaultPhaseLabel'),
    source: t(TRANSCRIPT_SOURCE_KEYS[transcriptSource]),
  })
  // The text for the copy button: a line with role and kind, then the entry's text, with a blank
  // line between entries. It holds just what history carries, not the entries merely counted as
  // earlier or later. An empty history gives an empty string, which hides the button.
  const whole = history.map(({ role, kind, text }) => `${role} · ${kind}\n${text}`).join('\n\n')
  return (
    <>
      <div className="workflow-subhead">
        <div className="workflow-line">
          <IconButton title={t('workflows.transcript.backAriaLabel')} onClick={onBack}>
            <ArrowLeft />
          </IconButton>
          <div className="workflow-lines">
            <h2 className="truncate">{label}</h2>
            <span className="truncate muted small">{subtitle}</span>
          </div>
          {whole && <WorkflowCopyButton text={whole} />}
        </div>
        {transcriptSource === 'run-history' && <FullTranscriptsOffer />}
      </div>
      <div className="workflow-body">
        {prompt && (
          <>
            <h3 className="workflow-caption">{t('workflows.transcript.stepPromptLabel')}</h3>
            <p className="workflow-prompt">{boundAccents(prompt)}</p>
          </>
        )}
        <MoreItems count={earlierEntries} />
        {history.map((entry, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: entries need have no id
          <HistoryEntry key={index} {...entry} />
        ))}
        <MoreItems count={laterEntries} />
        {history.length === 0 && (
          <p className="muted">{t('workflows.transcript.noTranscriptMessage')}</p>
        )}
        {resultText && (
          <>
            <h3 className="workflow-caption">{t('workflows.transcript.stepResultLabel')}</h3>
            <WorkflowResult text={resultText} />
          </>
        )}
      </div>
    </>
  )
}

function FullTranscriptsOffer() {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  // Lives as long as this offer is mounted. Leaving the step and returning brings the button back,
  // whatever was answered before.
  const [answer, setAnswer] = useState<string | null>(null)
  const enable = ({ currentTarget }: MouseEvent) => {
    // Has to run inside the event, while currentTarget is set, and before the answer replaces the
    // button: removing a focused element would drop the keyboard focus.
    leaveFocusToPanel(currentTarget)
    // Success and failure both end as a text in place of the button. An error that formats to
    // nothing gets the general message, since an empty answer would leave the button standing
    // without a word.
    void window.vellDesktop.workflows.setPersistAgentSessions(true).then(
      () => setAnswer(t('workflows.transcript.persistenceEnabled', { agent })),
      (error) => setAnswer(formatIpcError(error) || t('workflows.transcript.settingsUpdateFailed')),
    )
  }
  return (
    <div className="workflow-offer notice warning small">
      <p>{t('workflows.transcript.historyNotice', { agent })}</p>
      {answer ? (
        <p role="status">{answer}</p>
      ) : (
        <button type="button" onClick={enable}>
          {t('workflows.transcript.enableFullTranscriptsButton')}
        </button>
      )}
    </div>
  )
}
