/*
 * Shows whether the teams package is installed, in which version, and offers to check, install or
 * upgrade it. What is shown comes from the live status in the app store, with the report from the
 * parent filling in where the status has no answer. Actions run through useTeamPackage; check and
 * change then put a short result text into outcome, and change also has the parent load a fresh
 * report. Failures of an action and the package's own error are kept apart, so that the same
 * message isn't shown twice.
 */
import { ExternalLink } from 'lucide-react'
import { useState } from 'react'
import type { TeamSettingsReport } from '../../../../shared/types/teams'
import { useTranslation } from '../../../i18n'
import { openExternal } from '../../../open-external'
import { useAppStore } from '../../../store'
import { TeamPackageActions } from '../../status/team-package-actions'
import { useTeamPackage } from '../../status/use-team-package'

/**
 * Read straight from the store, because the status held by a render stays as it was while an
 * action is awaited.
 */
const checkedAt = () => useAppStore.getState().teamPackageStatus?.checkedAt

/** The state of the package, live, and what can be done about it. */
export function PackageBox({
  report,
  onChanged,
}: {
  report: TeamSettingsReport
  onChanged: () => void
}) {
  const { t } = useTranslation()
  const status = useAppStore((state) => state.teamPackageStatus)
  const { running, message: failure, run } = useTeamPackage()
  const [outcome, setOutcome] = useState<{ text: string; isError?: boolean } | null>(null)
  // Until a status has arrived, all of these are undefined and the report has to answer.
  const { phase, installedVersion, bundledVersion, repositoryUrl, error } = status ?? {}
  const newVersion = status?.updateAvailable ? status.latestVersion : null
  // Either source is enough, so a package known only to the report still counts as installed.
  const isInstalled = Boolean(installedVersion) || report.packageInstalled
  // The live version wins over the one in the report; a package without a known version still gets
  // a readable text.
  const version = installedVersion ?? report.packageVersion ?? t('teamSettings.versionUnknown')

  // Tells success by the time stamp and not by what run returns: if checkedAt is still missing or
  // hasn't moved, the check counts as failed. A stamp that goes from undefined to a value is a
  // success.
  async function check() {
    setOutcome(null)
    const before = checkedAt()
    await run('check')
    const after = checkedAt()
    if (!after || after === before) {
      setOutcome({ text: t('teamSettings.packageCheckFailed'), isError: true })
    } else if (!useAppStore.getState().teamPackageStatus?.updateAvailable) {
      // When there is an update, no outcome is set, since the line about the new version already
      // says so.
      setOutcome({ text: t('teamSettings.packageUpToDate') })
    }
  }

  // Installs or upgrades, and hints at a restart only if the result is ok.
  async function change(action: 'install' | 'upgrade') {
    setOutcome(null)
    const result = await run(action)
    if (result?.ok) setOutcome({ text: t('teamSettings.packageRestartHint') })
    // The report is loaded again whether or not the result was ok, so the parent doesn't go on
    // showing the state from before.
    onChanged()
  }

  return (
    <div className="team-package">
      <div className="settings-line">
        <div className="team-package-state">
          <p>
            {isInstalled
              ? t('teamSettings.packageInstalled', { version })
              : phase === 'installing'
                ? t('teamSettings.packageInstalling')
                : t('teamSettings.packageMissing')}
          </p>
          <p className="muted small">
            {bundledVersion
              ? t('teamSettings.packageBundled', { version: bundledVersion })
              : t('teamSettings.packageBundleMissing')}
          </p>
          {newVersion && (
            <p className="tone warning small">
              {t('teamSettings.packageUpdateAvailable', { version: newVersion })}
            </p>
          )}
          {error && (
            <p className="tone error small">{t('teamSettings.packageError', { message: error })}</p>
          )}
          {/* The package's own error says the same. */}
          {failure && failure !== error && (
            <p role="alert" className="tone error small">
              {failure}
            </p>
          )}
          {outcome && (
            <p role="status" className={`small${outcome.isError ? ' tone error' : ''}`}>
              {outcome.text}
            </p>
          )}
        </div>
        <TeamPackageActions
          status={status}
          isInstalled={isInstalled}
          running={running}
          onRun={(action) => void (action === 'check' ? check() : change(action))}
        />
      </div>
      <div className="settings-line team-package-note">
        <p className="muted small">{t('teamSettings.extensionHint')}</p>
        {repositoryUrl && (
          <button
            type="button"
            className="quiet"
            title={repositoryUrl}
            onClick={() => openExternal(repositoryUrl)}
          >
            <ExternalLink />
            {t('teamSettings.packageRepository')}
          </button>
        )}
      </div>
    </div>
  )
}
