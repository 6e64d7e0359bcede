import { councilAgentLabel } from '../../../shared/agent/council'
import type { CouncilMemberResult } from '../../../shared/types/council'
import { type TextKey, useTranslation } from '../../i18n'
import type { CouncilRun } from '../../model/council'
import { PlanCard } from './plan-card'

const COUNCIL_STATUS_KEYS = {
  contributed: 'council.status.contributed',
  'timed-out': 'council.status.timedOut',
  errored: 'council.status.errored',
} satisfies Record<CouncilMemberResult['status'], TextKey>

/** What the members are writing, and later what came of it. */
export function MemberCards({
  run: { members = [], partials = {}, results },
}: {
  run: CouncilRun
}) {
  const { t } = useTranslation()
  if (members.length + results.length === 0) return null
  return (
    <div className="council-members">
      {members.map((id) => (
        <PlanCard
          key={id}
          title={councilAgentLabel(id)}
          status={t(partials[id] ? 'council.status.streaming' : 'council.status.working')}
          text={partials[id]}
          isGrowing
        />
      ))}
      {results.map(({ id, status, plan, error }) => (
        <PlanCard
          key={id}
          title={councilAgentLabel(id)}
          status={t(COUNCIL_STATUS_KEYS[status])}
          tone={status === 'contributed' ? 'success' : 'warning'}
          text={plan ?? error}
        />
      ))}
    </div>
  )
}
