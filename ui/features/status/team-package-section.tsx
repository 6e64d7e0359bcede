import { CircleAlert, Users } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { TeamPackageStatus } from '../../../shared/types/teams'
import { StatusDot } from '../../controls/status-dot'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { StatusRow, StatusSection } from './status-section'
import { TeamPackageActions } from './team-package-actions'
import { useTeamPackage } from './use-team-package'

const TEAM_PACKAGE_LABEL = 'vell-agent-teams'

/** Absent while nothing is known about the package. */
export function TeamPackageSection() {
  const status = useAppStore((state) => state.teamPackageStatus)
  return status && <TeamPackage status={status} />
}

function TeamPackage({ status }: { status: TeamPackageStatus }) {
  const { t } = useTranslation()
  const { phase, installedVersion, bundledVersion, latestVersion, error } = status
  const { running, message, run, attempt } = useTeamPackage()
  const isMissing = !installedVersion && phase !== 'installing'
  const isBusy = phase === 'installing' || phase === 'upgrading'

  // Once for each time that the panel opens.
  const hasTried = useRef(false)
  useEffect(() => {
    if (!isMissing || hasTried.current) return
    hasTried.current = true
    void attempt('install')
  })

  const problem = message || error
  return (
    <StatusSection title={TEAM_PACKAGE_LABEL} icon={<Users />}>
      <StatusRow
        label={t('status.teamPackage.statusLabel')}
        value={
          <>
            <StatusDot
              tone={installedVersion ? 'success' : isBusy ? 'warning' : 'error'}
              pulse={!installedVersion && isBusy}
            />{' '}
            {t(`status.teamPackage.${phase}`)}
          </>
        }
      />
      <StatusRow
        label={t('status.teamPackage.version')}
        value={installedVersion ?? t('status.teamPackage.notInstalled')}
      />
      <StatusRow label={t('status.teamPackage.bundled')} value={bundledVersion ?? '—'} />
      {latestVersion && <StatusRow label={t('status.teamPackage.latest')} value={latestVersion} />}
      {problem && (
        <p className="notice error small status-problem">
          <CircleAlert /> {problem}
        </p>
      )}
      <div className="status-actions">
        <TeamPackageActions
          status={status}
          isInstalled={Boolean(installedVersion)}
          running={running}
          onRun={run}
        />
      </div>
    </StatusSection>
  )
}
