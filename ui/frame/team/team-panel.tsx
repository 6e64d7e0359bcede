import './team-panel.css'
import { LayoutDashboard, UserCog, Users } from 'lucide-react'
import type { ComponentType } from 'react'
import { lazily } from '../../controls/lazily'
import { type TextKey, useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import type { TeamTab } from '../../store/agent/teams'

/** The first one also stands in for a tab that isn't here. */
const TABS: { id: TeamTab; label: TextKey; Icon: ComponentType; Panel: ComponentType }[] = [
  {
    id: 'dashboard',
    label: 'team.tabs.dashboard',
    Icon: LayoutDashboard,
    Panel: lazily(
      async () => (await import('../../features/teams/room/team-dashboard')).TeamDashboard,
    ),
  },
  {
    id: 'config',
    label: 'team.tabs.config',
    Icon: Users,
    Panel: lazily(
      async () => (await import('../../features/teams/editors/squad-panel')).TeamSquadPanel,
    ),
  },
  {
    id: 'roles',
    label: 'team.tabs.roles',
    Icon: UserCog,
    Panel: lazily(
      async () => (await import('../../features/teams/editors/role-panel')).TeamRolesPanel,
    ),
  },
]

export function TeamPanel() {
  const { t } = useTranslation()
  const teamTab = useAppStore((state) => state.teamTab)
  const setTeamTab = useAppStore((state) => state.setTeamTab)
  const { id: shown, label: shownLabel, Panel } = TABS.find(({ id }) => id === teamTab) ?? TABS[0]!
  return (
    <section className="team-view" aria-label={t('workspaceTabs.team')}>
      <div role="tablist" className="team-tabs" aria-label={t('team.tabsLabel')}>
        {TABS.map(({ id, label, Icon }) => (
          <button
            key={id}
            type="button"
            role="tab"
            className="quiet"
            aria-selected={id === shown}
            onClick={() => setTeamTab(id)}
          >
            <Icon />
            {t(label)}
          </button>
        ))}
      </div>
      {/* The dashboard has one of its own. */}
      {shown !== 'dashboard' && <h1 className="visually-hidden">{t(shownLabel)}</h1>}
      {/* Scrolls what is higher than itself; the editors fill it, and scroll inside. */}
      <div role="tabpanel" className="team-body">
        <Panel key={shown} />
      </div>
    </section>
  )
}
