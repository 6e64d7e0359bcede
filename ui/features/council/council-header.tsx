import { ChevronRight } from 'lucide-react'
import { councilAgentLabel } from '../../../shared/agent/council'
import type { CouncilMemberResult } from '../../../shared/types/council'
import { useNow } from '../../controls/ticks'
import { type TextKey, useTranslation } from '../../i18n'
import type { CouncilRun } from '../../model/council'
import { useAppStore } from '../../store'

const COUNCIL_PHASE_KEYS = {
  detecting: 'council.phase.detecting',
  consulting: 'council.phase.consulting',
  merging: 'council.phase.merging',
  'awaiting-approval': 'council.phase.awaitingApproval',
  refused: 'council.phase.refused',
} satisfies Record<CouncilRun['phase'], TextKey>

const formatElapsed = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`

const summarize = (results: CouncilMemberResult[]): string =>
  results
    .map(({ id, status }) => `${councilAgentLabel(id)} ${status === 'contributed' ? '✓' : '✕'}`)
    .join(' · ')

export function CouncilHeader({
  run: { phase, workspace, startedAt, results },
  isOpen,
  onToggle,
}: {
  run: CouncilRun
  isOpen: boolean
  onToggle: () => void
}) {
  const { t } = useTranslation()
  const otherProject = useAppStore(({ activeWorkspace, workspaces }) =>
    activeWorkspace?.id === workspace.id
      ? null
      : (workspaces.find(({ id }) => id === workspace.id) ?? workspace).name,
  )
  return (
    <button
      type="button"
      className="quiet council-header"
      aria-expanded={isOpen}
      onClick={onToggle}
    >
      <ChevronRight className="disclosure" />
      <span aria-live="polite">{t('council.header', { phase: t(COUNCIL_PHASE_KEYS[phase]) })}</span>
      {startedAt !== undefined && <Elapsed since={startedAt} />}
      {otherProject !== null && (
        <span className="badge info">
          <span className="truncate">{t('council.forProject', { project: otherProject })}</span>
        </span>
      )}
      {!isOpen && <span className="muted council-summary">{summarize(results)}</span>}
    </button>
  )
}

function Elapsed({ since }: { since: number }) {
  const seconds = Math.max(0, Math.floor((useNow(1000) - since) / 1000))
  return <span className="muted council-elapsed">({formatElapsed(seconds)})</span>
}
