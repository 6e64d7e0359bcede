import { useState } from 'react'
import type { TeamPackageActionResult, TeamPackageStatus } from '../../../shared/types/teams'
import { useBusy } from '../../controls/use-busy'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { useAppStore } from '../../store'

export type TeamPackageAction = 'install' | 'check' | 'upgrade'

/** Another install or upgrade holds the package; its phase shows how that one goes. */
const isUnderWay = ({ phase }: TeamPackageStatus): boolean =>
  phase === 'installing' || phase === 'upgrading'

/** Runs one action on the team package at a time and keeps the reason of the last failure. */
export function useTeamPackage() {
  const { isBusy, run: whileBusy } = useBusy()
  const [latest, setLatest] = useState<TeamPackageAction | null>(null)
  const [message, setMessage] = useState<string | null>(null)

  async function attempt(action: TeamPackageAction): Promise<TeamPackageActionResult | undefined> {
    try {
      const result = await start(action)
      if (result?.ok === false && !isUnderWay(result.status)) {
        setMessage(result.detail || t('teamSettings.packageActionFailed'))
      }
      return result
    } catch (error) {
      setMessage(formatIpcError(error))
    }
  }

  async function run(action: TeamPackageAction): Promise<TeamPackageActionResult | undefined> {
    setLatest(action)
    setMessage(null)
    const work = attempt(action)
    await whileBusy(work)
    return work
  }

  return { running: isBusy ? latest : null, message, run, attempt }
}

async function start(action: TeamPackageAction): Promise<TeamPackageActionResult | undefined> {
  const { installTeamPackage, checkTeamPackageUpdate, upgradeTeamPackage } = useAppStore.getState()
  if (action === 'install') return installTeamPackage()
  if (action === 'upgrade') return upgradeTeamPackage()
  await checkTeamPackageUpdate()
}
