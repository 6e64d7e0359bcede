import { CircleArrowUp, LoaderCircle, Package, RefreshCw, Trash2 } from 'lucide-react'
import { memo, useMemo } from 'react'
import {
  isNpmName,
  NPM_PACKAGE_PAGE,
  NPM_SOURCE_PREFIX,
} from '../../../shared/extensions/npm-names'
import type { InstalledPackage, PackageUpdate } from '../../../shared/types/extensions'
import { IconButton } from '../../controls/icon-button'
import { MoreItems } from '../../controls/more-items'
import { shownLine } from '../../controls/shown-line'
import { type TextKey, useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { selectPackagesPlace } from '../../store/settings/packages'
import { PackageNotice } from './package-notice'
import { PageButton } from './page-button'

/** A project's settings can list thousands. */
const MAX_ROWS = 200

const PACKAGE_TYPE_KEYS: Record<string, TextKey> = {
  extension: 'packages.type.extension',
  skill: 'packages.type.skill',
  prompt: 'packages.type.prompt',
  theme: 'packages.type.theme',
  package: 'packages.type.package',
}

export const InstalledTab = memo(function InstalledTab({
  packages,
}: {
  packages: InstalledPackage[]
}) {
  const { t } = useTranslation()
  const isChanging = useAppStore((state) => state.packageLoading)
  const isChecking = useAppStore((state) => state.packageUpdatesChecking)
  const updates = useAppStore((state) => state.packageUpdates)
  const isHere = useAppStore((state) => state.packagesPlace === selectPackagesPlace(state))
  const problem = useAppStore((state) => state.packagesProblem)
  const bySource = useMemo(() => new Map(updates.map((one) => [one.source, one])), [updates])

  const isEmpty = packages.length === 0
  // The check tells whether an empty list is all that there is.
  if (isChanging || !isHere || (isEmpty && isChecking)) {
    return <LoaderCircle className="spinning packages-loading" />
  }
  if (isEmpty && problem) return <PackageNotice type="error" message={problem} />
  if (isEmpty) {
    return (
      <div className="packages-empty">
        <Package />
        <strong>{t('packages.installed.emptyTitle')}</strong>
        <span className="muted">{t('packages.installed.emptyHint')}</span>
      </div>
    )
  }
  const count = packages.filter(({ source }) => bySource.has(source)).length
  return (
    <>
      {problem && <PackageNotice type="error" message={problem} />}
      <div className="packages-toolbar">
        <span className="muted small" role="status">
          {isChecking
            ? t('packages.installed.checkingUpdates')
            : count > 0 && t('packages.installed.updatesAvailable', { count })}
        </span>
        <IconButton
          title={t('packages.installed.checkUpdatesButton')}
          disabled={isChecking}
          onClick={() => useAppStore.getState().checkPackageUpdates()}
        >
          <RefreshCw className={isChecking ? 'spinning' : ''} />
        </IconButton>
        <button type="button" onClick={() => useAppStore.getState().updateAllPackages()}>
          {t('packages.installed.updateAllButton')}
        </button>
      </div>
      <ul className="packages-list">
        {packages.slice(0, MAX_ROWS).map((one, index) => (
          <InstalledRow
            // biome-ignore lint/suspicious/noArrayIndexKey: a source may stand in both scopes, or twice in one
            key={`${index} ${one.scope} ${one.source}`}
            {...one}
            update={bySource.get(one.source)}
          />
        ))}
      </ul>
      <MoreItems count={packages.length - MAX_ROWS} />
    </>
  )
})

function InstalledRow({
  name,
  source,
  type,
  version,
  path,
  // A package from elsewhere may bear the name of a stranger's.
  npmName = source.startsWith(NPM_SOURCE_PREFIX) ? name : '',
  update,
}: InstalledPackage & { update?: PackageUpdate }) {
  const { t } = useTranslation()
  const { updatePackage, removePackage } = useAppStore.getState()
  const typeKey = PACKAGE_TYPE_KEYS[type]
  return (
    <li className="card package-row">
      <div>
        <span className="package-title">
          <strong className="truncate">{shownLine(name)}</strong>
          {version && <span className="muted small">v{version}</span>}
          {typeKey && <span className="badge">{t(typeKey)}</span>}
          {update && (
            <span className="badge warning">
              {t('packages.installed.versionUpdateArrow', {
                from: update.installedVersion,
                to: update.latestVersion,
              })}
            </span>
          )}
        </span>
        <span className="truncate muted small mono" title={path}>
          {shownLine(source)}
        </span>
      </div>
      {update && (
        <IconButton
          title={t('packages.installed.updateToVersion', { version: update.latestVersion })}
          label={t('packages.installed.updatePackageAria', { name })}
          onClick={() => updatePackage(source)}
        >
          <CircleArrowUp />
        </IconButton>
      )}
      {isNpmName(npmName) && (
        <PageButton title={t('packages.viewOnNpm')} url={NPM_PACKAGE_PAGE + npmName} />
      )}
      <IconButton
        title={t('packages.installed.removeButton')}
        onClick={() => removePackage(source)}
      >
        <Trash2 />
      </IconButton>
    </li>
  )
}
