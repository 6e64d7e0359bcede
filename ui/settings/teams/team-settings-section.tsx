import './teams.css'
import { LoaderCircle } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import type { TeamSettingsReport } from '../../../shared/types/teams'
import { formatIpcError } from '../../failures'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { PackageBox } from './package-box'
import { TeamForm } from './team-form'

/** What the teams extension is told, and the package that it comes in. */
export function TeamSettingsSection() {
  const { t } = useTranslation()
  const [report, setReport] = useState<TeamSettingsReport | null>(null)
  const [error, setError] = useState<string | null>(null)

  const load = useCallback(async () => {
    setError(null)
    try {
      setReport(await window.vellDesktop.team.get())
    } catch (reason) {
      setError(formatIpcError(reason))
    }
  }, [])
  useEffect(() => {
    void load()
    void useAppStore.getState().refreshTeamPackageStatus()
  }, [load])

  if (error !== null) {
    return (
      <p role="alert" className="notice error team-settings-failure">
        {t('teamSettings.loadFailed', { message: error })}
      </p>
    )
  }
  if (!report) {
    return (
      <p className="team-settings-loading" role="status" aria-label={t('common.loading')}>
        <LoaderCircle className="spinning" />
      </p>
    )
  }
  return (
    <div className="team-settings">
      <PackageBox report={report} onChanged={load} />
      <TeamForm report={report} onReport={setReport} />
    </div>
  )
}
