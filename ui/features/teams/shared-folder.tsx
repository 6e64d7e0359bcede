import type { TeamSnapshot } from '../../../shared/types/teams'
import { useTranslation } from '../../i18n'

/** Names the teammates that were to have a worktree of their own, and change the team's folder instead. */
export function SharedFolder({ team }: { team: TeamSnapshot | undefined }) {
  const { t } = useTranslation()
  const sharing = team?.members.filter(({ worktreeFailure }) => worktreeFailure !== undefined)
  if (!team || !sharing?.length) return null
  const names = sharing.map(({ name }) => name).join(', ')
  const reasons = new Set(sharing.map(({ worktreeFailure }) => worktreeFailure))
  return (
    <p role="status" className="notice warning small" title={[...reasons].join('\n')}>
      {t('team.active.sharedFolder', { names, folder: team.workspacePath })}
    </p>
  )
}
