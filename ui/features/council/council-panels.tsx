import './council.css'
import { useState } from 'react'
import { useTranslation } from '../../i18n'
import type { CouncilRun } from '../../model/council'
import { useFrameState } from '../../store/frame-state'
import { CouncilHeader } from './council-header'
import { MemberCards } from './member-cards'
import { PlanCard } from './plan-card'
import { PlanReview } from './plan-review'

/** Whether the member area opens or closes as a phase begins. A refusal's reason stands in it. */
const OPENS_WITH: Partial<Record<CouncilRun['phase'], boolean>> = {
  consulting: true,
  refused: true,
  'awaiting-approval': false,
}

export function CouncilPanels() {
  const { t } = useTranslation()
  const run = useFrameState((state) => state.councilRun)
  const [feedback, setFeedback] = useState('')
  const [isOpen, setOpen] = useState(true)
  const [knownPhase, setKnownPhase] = useState<CouncilRun['phase']>()
  if (run?.phase !== knownPhase) {
    setKnownPhase(run?.phase)
    if (run) setOpen(OPENS_WITH[run.phase] ?? isOpen)
  }
  if (!run) return null

  const { phase, consensus, reason } = run
  const isReady = phase === 'awaiting-approval'
  const mergeStatus = consensus ? 'council.status.merging' : 'council.status.working'
  const warning = reason && (
    <p role="alert" className="notice warning small council-reason">
      {reason}
    </p>
  )
  return (
    <section className="card council" aria-label={t('council.label')}>
      <CouncilHeader run={run} isOpen={isOpen} onToggle={() => setOpen(!isOpen)} />
      <div className="council-body">
        {isOpen && phase === 'refused' && warning}
        {isOpen && <MemberCards run={run} />}
        {consensus !== undefined && (
          <PlanCard
            className="council-consensus"
            title={t('council.consensusPlan.heading')}
            status={t(isReady ? 'council.status.readyForReview' : mergeStatus)}
            tone={isReady ? 'success' : ''}
            text={consensus}
            isGrowing={!isReady}
          />
        )}
      </div>
      {isReady && warning}
      {isReady && <PlanReview feedback={feedback} onFeedback={setFeedback} />}
    </section>
  )
}
