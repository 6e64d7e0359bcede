import '../../controls/page.css'
import './packages.css'
import { Package, Puzzle, Store, X } from 'lucide-react'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { CatalogTab } from './catalog-tab'
import { InstallBar } from './install-bar'
import { InstalledTab } from './installed-tab'
import { PackageNotice } from './package-notice'
import { SkillsTab } from './skills-tab'

type Tab = 'installed' | 'catalog' | 'skills'

/** The agent's packages: what is installed, and what there is to install. */
export function PackageBrowser() {
  const { t } = useTranslation()
  const [tab, setTab] = useState<Tab>('installed')
  const installed = useAppStore((state) => state.installedPackages)
  const skills = useAppStore((state) => state.installedSkills)
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const engine = useAppStore((state) => state.vellEngine)
  const hasCatalog = useRef(false)
  const installedNames = useMemo(() => new Set(installed.map(({ name }) => name)), [installed])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each has packages of its own
  useEffect(() => {
    const { loadInstalledPackages, loadSkills, checkPackageUpdates } = useAppStore.getState()
    void loadInstalledPackages()
    void loadSkills()
    void checkPackageUpdates()
  }, [workspaceId, engine])

  function open(next: Tab) {
    setTab(next)
    if (next !== 'catalog' || hasCatalog.current) return
    hasCatalog.current = true
    void useAppStore.getState().loadCatalog()
  }
  const tabButton = (name: Tab, icon: ReactNode, label: string, count?: number) => (
    <TabButton active={tab === name} onOpen={() => open(name)} icon={icon} count={count}>
      {label}
    </TabButton>
  )

  return (
    <section className="page page-list packages" aria-label={t('packages.title')}>
      <header className="page-heading packages-header">
        <Package />
        <h1>{t('packages.title')}</h1>
        <div role="tablist" className="packages-tabs" aria-label={t('packages.title')}>
          {tabButton('installed', <Package />, t('packages.tabs.installed'), installed.length)}
          {tabButton('catalog', <Store />, t('packages.tabs.catalog'))}
          {tabButton('skills', <Puzzle />, t('common.skills'), skills.length)}
        </div>
      </header>
      <InstallBar />
      <Notification />
      <div role="tabpanel" className="packages-body">
        {tab === 'installed' && <InstalledTab packages={installed} />}
        {tab === 'catalog' && <CatalogTab installedNames={installedNames} />}
        {tab === 'skills' && <SkillsTab skills={skills} />}
      </div>
    </section>
  )
}

function TabButton({
  active,
  onOpen,
  icon,
  count = 0,
  children,
}: {
  active: boolean
  onOpen: () => void
  icon: ReactNode
  count?: number
  children: string
}) {
  return (
    <button type="button" role="tab" className="quiet" aria-selected={active} onClick={onOpen}>
      {icon}
      {children}
      {count > 0 && <span className="badge">{count}</span>}
    </button>
  )
}

/** How the last change of a package went. */
function Notification() {
  const { t } = useTranslation()
  const notification = useAppStore((state) => state.packageNotification)
  if (!notification) return null
  return (
    <PackageNotice {...notification}>
      <IconButton
        title={t('common.dismiss')}
        onClick={() => useAppStore.getState().clearPackageNotification()}
      >
        <X />
      </IconButton>
    </PackageNotice>
  )
}
