import './banners.css'
import { CircleArrowUp, X } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { TeamPackageStatus } from '../../shared/types/teams'
import { IconButton } from '../controls/icon-button'
import { useTeamPackage } from '../features/status/use-team-package'
import { useTranslation } from '../i18n'
import { openExternal } from '../open-external'
import { RichText } from '../rich-text'
import { useAppStore } from '../store'

function Banner({
  tone,
  children,
  button,
  dismissLabel,
  onDismiss,
  error,
}: {
  tone: 'info' | 'warning'
  children: ReactNode
  button: ReactNode
  dismissLabel: string
  onDismiss: () => void
  error?: string | null
}) {
  const { t } = useTranslation()
  return (
    <section className={`banner ${tone}`}>
      <div className="banner-row">
        <CircleArrowUp />
        <p>{children}</p>
        {button}
        <IconButton title={t('common.dismiss')} label={dismissLabel} onClick={onDismiss}>
          <X />
        </IconButton>
      </div>
      {error && (
        <p className="banner-error" role="alert">
          {error}
        </p>
      )}
    </section>
  )
}

export function UpdateBanner() {
  const { t } = useTranslation()
  const update = useAppStore((state) => state.updateInfo)
  const isDismissed = useAppStore((state) => state.updateDismissed)
  const dismiss = useAppStore((state) => state.dismissUpdate)
  if (!update?.updateAvailable || isDismissed) return null
  const { latestVersion, currentVersion, url } = update
  return (
    <Banner
      tone="info"
      button={
        <button type="button" onClick={() => openExternal(url)}>
          {t('app.updateBanner.downloadButton')}
        </button>
      }
      dismissLabel={t('app.updateBanner.dismissAriaLabel')}
      onDismiss={dismiss}
    >
      <RichText
        text="app.updateBanner.available"
        values={{ latestVersion, currentVersion }}
        elements={{ strong: <strong /> }}
      />
    </Banner>
  )
}

type PackageAction = 'install' | 'upgrade'

/** What the banner of the team package offers, if anything. */
export function offeredPackageAction(
  status: TeamPackageStatus | null,
  dismissedVersion: string | null,
  isInstallDismissed: boolean,
): PackageAction | null {
  if (!status) return null
  if (status.updateAvailable && status.latestVersion !== dismissedVersion) return 'upgrade'
  const isMissing = status.installedVersion === null && status.phase !== 'installing'
  return isMissing && !isInstallDismissed ? 'install' : null
}

export function TeamPackageBanner() {
  const { t } = useTranslation()
  const status = useAppStore((state) => state.teamPackageStatus)
  const dismissedVersion = useAppStore((state) => state.teamPackageDismissedVersion)
  const dismissUpdate = useAppStore((state) => state.dismissTeamPackageUpdate)
  const { running, message, run } = useTeamPackage()
  const [isInstallDismissed, setInstallDismissed] = useState(false)

  const offered = offeredPackageAction(status, dismissedVersion, isInstallDismissed)
  if (!status || !offered) return null

  const { phase, latestVersion, installedVersion: currentVersion } = status
  const isUpgrading = phase === 'upgrading' || running === 'upgrade'
  const isInstalling = phase === 'installing' || running === 'install'
  return (
    <Banner
      tone="warning"
      button={
        <button
          type="button"
          disabled={isUpgrading || isInstalling}
          onClick={() => void run(offered)}
        >
          {isUpgrading
            ? t('app.teamUpdateBanner.upgradingButton')
            : isInstalling
              ? t('teamSettings.packageInstalling')
              : offered === 'upgrade'
                ? t('app.teamUpdateBanner.upgradeButton')
                : t('teamSettings.packageInstall')}
        </button>
      }
      dismissLabel={t('app.teamUpdateBanner.dismissAriaLabel')}
      onDismiss={() => {
        dismissUpdate()
        setInstallDismissed(true)
      }}
      error={message || status.error}
    >
      {offered === 'upgrade' ? (
        <RichText
          text="app.teamUpdateBanner.available"
          values={{ latestVersion: latestVersion ?? '', currentVersion: currentVersion ?? '' }}
          elements={{ strong: <strong /> }}
        />
      ) : (
        t('teamSettings.packageMissing')
      )}
    </Banner>
  )
}
