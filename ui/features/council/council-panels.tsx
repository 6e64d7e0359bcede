import './council.css'
import { useState } from 'react'
import { useTranslation } from '../../i18n'
import { useFrameState } from '../../store/frame-state'
import { CouncilHeader } from './council-header'
import { MemberCards } from './member-cards'
import { PlanCard } from './plan-card'
import { PlanReview, RefusalReview } from './plan-review'
import { useFold } from './use-fold'

export function CouncilPanels() {
  const { t } = useTranslation()
  const run = useFrameState((state) => state.councilRun)
  const [feedback, setFeedback] = useState('')
  const { isOpen, toggle, showsMembers, isHeaderOnly } = useFold(run)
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
      <CouncilHeader run={run} isOpen={isOpen} onToggle={toggle} />
      {!isHeaderOnly && (
        <>
          <div className="council-body">
            {showsMembers && phase === 'refused' && warning}
            {showsMembers && <MemberCards run={run} />}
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
          {phase === 'refused' && <RefusalReview />}
        </>
      )}
    </section>
  )
}
