import { ChevronRight } from 'lucide-react'
import { useMemo, useState } from 'react'
import { planTeammateSpawn, teammateNameForRole } from '../../../../shared/teams/spawn-plan'
import type { TeamRole, TeamRolesReport } from '../../../../shared/types/teams'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { PlanBlock, Section } from './parts'

/** Stands for what only a running team has. */
const TEAM = '<team>'
export const UNKNOWN_WORKSPACE = '<workspace>'

/** How a teammate of this role would start, worked out as the role is typed. */
export function RolePlan({
  role,
  report,
  style,
}: {
  role: TeamRole
  report: TeamRolesReport
  /** Of the team settings. */
  style: string
}) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const workspace = useAppStore((state) => state.activeWorkspace?.path)
  const plan = useMemo(() => {
    const { engine, rolesRoot, teamsExtensionPath } = report
    return planTeammateSpawn(role, {
      engine,
      agentName: teammateNameForRole(role),
      workspaceCwd: workspace ?? UNKNOWN_WORKSPACE,
      teamDir: `${rolesRoot.replace(/[\\/]_roles$/, '')}/${TEAM}`,
      rolesDir: rolesRoot,
      teamId: TEAM,
      taskListId: TEAM,
      teamsExtensionPath,
      forkSessionFile: null,
      style,
      autoClaim: true,
      leaderProvider: null,
      now: new Date().toISOString(),
    })
  }, [role, report, workspace, style])

  return (
    <Section title={t('team.roles.planSection')}>
      <p className="muted small">{t('team.roles.planHint')}</p>
      <div className="team-line">
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <ChevronRight className="disclosure" />
          {t('team.roles.planToggle')}
        </button>
      </div>
      {isOpen && (
        <>
          <PlanBlock title={t('team.roles.planArgsLabel')}>{plan.args.join('\n')}</PlanBlock>
          <PlanBlock title={t('team.roles.planEnvLabel')}>
            {Object.entries(plan.env)
              .map(([name, value]) => `${name}=${value}`)
              .join('\n')}
          </PlanBlock>
          <PlanBlock title={t('team.roles.planCwdLabel')}>{plan.cwd}</PlanBlock>
          <PlanBlock title={t('team.roles.planMemberLabel')}>
            {JSON.stringify(plan.member, null, 2)}
          </PlanBlock>
          {plan.warnings.length > 0 && (
            <PlanBlock title={t('team.roles.planWarningsLabel')}>
              {plan.warnings
                .map(({ code, detail = '' }) => t(`team.roles.planWarning.${code}`, { detail }))
                .join('\n')}
            </PlanBlock>
          )}
        </>
      )}
    </Section>
  )
}
