import { CircleArrowUp, Download, LoaderCircle, RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import type { TeamPackageStatus } from '../../../shared/types/teams'
import { useTranslation } from '../../i18n'
import type { TeamPackageAction } from './use-team-package'

/** The buttons for what can be done about the package as it is. */
export function TeamPackageActions({
  status,
  isInstalled,
  running,
  onRun,
}: {
  status: TeamPackageStatus | null
  isInstalled: boolean
  running: TeamPackageAction | null
  onRun: (action: TeamPackageAction) => void
}) {
  const { t } = useTranslation()
  const { phase, updateAvailable, latestVersion } = status ?? {}
  const button = (
    action: TeamPackageAction,
    icon: ReactNode,
    label: string,
    isUnderWay = false,
  ) => (
    <button type="button" disabled={running !== null || isUnderWay} onClick={() => onRun(action)}>
      {running === action || isUnderWay ? <LoaderCircle className="spinning" /> : icon}
      {label}
    </button>
  )
  return (
    <>
      {!isInstalled &&
        button('install', <Download />, t('teamSettings.packageInstall'), phase === 'installing')}
      {button('check', <RefreshCw />, t('teamSettings.packageCheck'))}
      {updateAvailable &&
        latestVersion &&
        button(
          'upgrade',
          <CircleArrowUp />,
          t('teamSettings.packageUpgrade', { version: latestVersion }),
          phase === 'upgrading',
        )}
    </>
  )
}
