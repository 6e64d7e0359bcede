import type { TeamSnapshot } from '../../../shared/types/teams'
import { useTranslation } from '../../i18n'

/** Names the teammates that were to have a worktree of their own, and change another folder instead. */
export function SharedFolders({ team }: { team: TeamSnapshot | undefined }) {
  const { t } = useTranslation()
  return team?.members.map(
    ({ name, sharedFolder }) =>
      sharedFolder && (
        <p key={name} role="status" className="notice warning small" title={sharedFolder.reason}>
          {t('team.active.sharedFolder', { name, folder: sharedFolder.path })}
        </p>
      ),
  )
}
