/*
 * Loads the report on the team settings and gives it to the package box and the form. The report
 * changes in two ways: load fetches it, at the start and after a package change, and takeSaved
 * accepts the one that a save returns. Both go through one stale guard, so an older answer can't
 * replace a newer one.
 */
import './teams.css'
import { LoaderCircle } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import type { TeamSettingsReport } from '../../../../shared/types/teams'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { createStaleGuard } from '../../../store/stale-guard'
import { PackageBox } from './package-box'
import { TeamForm } from './team-form'

/** What the teams extension is told, and the package that it comes in. */
export function TeamSettingsSection() {
  const { t } = useTranslation()
  const [report, setReport] = useState<TeamSettingsReport | null>(null)
  const [error, setError] = useState<string | null>(null)
  // Kept in a ref, since every load and save must be counted by the same guard across renders.
  const loads = useRef(createStaleGuard())

  const load = useCallback(async () => {
    const isLatest = loads.current.begin()
    try {
      const answer = await window.vellDesktop.team.get()
      if (!isLatest()) return
      setReport(answer)
      setError(null)
    } catch (reason) {
      // A late failure is ignored like a late answer; it would put an error over newer data.
      if (isLatest()) setError(formatIpcError(reason))
    }
  }, [])
  useEffect(() => {
    void load()
    void useAppStore.getState().refreshTeamPackageStatus()
  }, [load])

  function takeSaved(saved: TeamSettingsReport): void {
    // A report from before the save would bring the old settings back.
    loads.current.begin()
    setError(null)
    setReport(saved)
  }

  const failure = error !== null && (
    <p role="alert" className="notice error">
      {t('teamSettings.loadFailed', { message: error })}
    </p>
  )
  // Before the first report, an error takes the place of the spinner. Later on, a failed load
  // shows its error above the form, which keeps the last report and the user's edits.
  if (!report) {
    return (
      <div className="team-settings">
        {failure || (
          <p className="team-settings-loading" role="status" aria-label={t('common.loading')}>
            <LoaderCircle className="spinning" />
          </p>
        )}
      </div>
    )
  }
  return (
    <div className="team-settings">
      {failure}
      <PackageBox report={report} onChanged={load} />
      <TeamForm report={report} onReport={takeSaved} />
    </div>
  )
}
