import { Check, Download, FolderGit2, LoaderCircle } from 'lucide-react'
import { memo, useMemo, useState } from 'react'
import { filterCatalog } from '../../../shared/extensions/package-search'
import type { CatalogPackage } from '../../../shared/types/extensions'
import { IconButton } from '../../controls/icon-button'
import { SearchField } from '../../controls/search-field'
import { useBusy } from '../../controls/use-busy'
import { useTranslation } from '../../i18n'
import { openExternal } from '../../open-external'
import { RichText } from '../../rich-text'
import { useAppStore } from '../../store'
import { PageButton } from './page-button'

const CATALOG_RENDER_CAP = 100
const CATALOG_PAGE = 'https://vell.example/packages'

export const CatalogTab = memo(function CatalogTab({
  installedNames,
}: {
  installedNames: Set<string>
}) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const packages = useAppStore((state) => state.catalogPackages)
  const isLoading = useAppStore((state) => state.catalogLoading)
  const found = useMemo(() => filterCatalog(packages, query), [packages, query])
  const shown = found.slice(0, CATALOG_RENDER_CAP)

  return (
    <>
      <SearchField
        placeholder={t('packages.catalog.searchPlaceholder')}
        query={query}
        onQuery={setQuery}
      />
      {isLoading ? (
        <LoaderCircle className="spinning packages-loading" />
      ) : found.length === 0 ? (
        <div className="packages-empty">
          <strong>{t('packages.catalog.emptyTitle')}</strong>
          <span className="muted">
            <RichText
              text="packages.catalog.emptyHint"
              elements={{
                link: (
                  <button
                    type="button"
                    className="link"
                    onClick={() => openExternal(CATALOG_PAGE)}
                  />
                ),
              }}
            />
          </span>
        </div>
      ) : (
        <>
          <ul className="packages-list">
            {shown.map((one) => (
              <CatalogRow key={one.name} {...one} isInstalled={installedNames.has(one.name)} />
            ))}
          </ul>
          {found.length > shown.length && (
            <p className="packages-more muted small">
              {t('packages.catalog.resultsCap', { shown: shown.length, total: found.length })}
            </p>
          )}
        </>
      )}
    </>
  )
})

function CatalogRow({
  name,
  type,
  description,
  author,
  downloadsDisplay,
  npmUrl,
  repoUrl,
  installCommand,
  isInstalled,
}: CatalogPackage & { isInstalled: boolean }) {
  const { t } = useTranslation()
  return (
    <li className="card package-row">
      <div>
        <span className="package-title">
          <strong className="truncate">{name}</strong>
          <span className={`badge ${type === 'extension' ? 'success' : 'package-type'}`}>
            {type}
          </span>
        </span>
        {description && <span className="package-description">{description}</span>}
        <span className="package-meta muted small">
          {author && <span>{author}</span>}
          {downloadsDisplay && <span>{downloadsDisplay}</span>}
        </span>
      </div>
      {npmUrl && <PageButton title={t('packages.viewOnNpm')} url={npmUrl} />}
      {repoUrl && (
        <IconButton title={t('packages.catalog.viewRepo')} onClick={() => openExternal(repoUrl)}>
          <FolderGit2 />
        </IconButton>
      )}
      {isInstalled ? (
        <span className="badge success">
          <Check />
          {t('common.installed')}
        </span>
      ) : (
        <InstallButton spec={installCommand} />
      )}
    </li>
  )
}

function InstallButton({ spec }: { spec: string }) {
  const { t } = useTranslation()
  const { isBusy, run } = useBusy()
  return (
    <button
      type="button"
      disabled={isBusy}
      onClick={() => run(useAppStore.getState().installPackage(spec))}
    >
      {isBusy ? <LoaderCircle className="spinning" /> : <Download />}
      {t('common.install')}
    </button>
  )
}
