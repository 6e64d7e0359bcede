import { ChevronRight, FolderOpen } from 'lucide-react'
import { useMemo } from 'react'
import { planTeamSquad } from '../../../../shared/teams/spawn-plan'
import { TEAM_ENV_KEYS } from '../../../../shared/teams/team-settings'
import type {
  TeamSettingsReport,
  TeamSquad,
  TeamSquadsReport,
} from '../../../../shared/types/teams'
import { CopyButton } from '../../../controls/copy-button'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { PlanBlock, Section, Warnings } from './parts'
import { UNKNOWN_WORKSPACE } from './role-plan'
import { teamSettingsEnv, usualStyle } from './squad-draft'

const CONFIG_FILE = 'config.json'
/** A running team goes by the id of the session that leads it. */
const SESSION = '<session-id>'

export interface SquadFormProps {
  draft: TeamSquad
  report: TeamSquadsReport
  settings: TeamSettingsReport | null
  isPreviewOpen: boolean
  onTogglePreview: () => void
  onOpenFolder: () => void
}

/** The file that the team would begin with. */
export function SquadPreview({
  draft,
  report,
  settings,
  isPreviewOpen: isOpen,
  onTogglePreview,
  onOpenFolder,
}: SquadFormProps) {
  const { t } = useTranslation()
  const workspace = useAppStore((state) => state.activeWorkspace?.path)
  const plan = useMemo(() => {
    const { engine, teamsRoot, rolesRoot, teamsExtensionPath, roles } = report
    return planTeamSquad(draft, roles, {
      engine,
      workspaceCwd: draft.workspacePath.trim()
        ? draft.workspacePath
        : (workspace ?? UNKNOWN_WORKSPACE),
      teamsRoot,
      rolesDir: rolesRoot,
      teamsExtensionPath,
      forkSessionFile: null,
      style: usualStyle(settings),
      autoClaim: teamSettingsEnv(settings, TEAM_ENV_KEYS.autoClaim) !== '0',
      leaderProvider: null,
      now: new Date().toISOString(),
    })
  }, [draft, report, workspace, settings])
  const json = isOpen ? JSON.stringify(plan.config, null, 2) : ''
  const folder = `${report.teamsRoot}/${SESSION}`

  return (
    <Section title={t('team.config.previewSection')}>
      <p className="muted small">{t('team.config.previewHint')}</p>
      <div className="team-line">
        <button type="button" aria-expanded={isOpen} onClick={onTogglePreview}>
          <ChevronRight className="disclosure" />
          {t('team.config.previewToggle')}
        </button>
        <button type="button" onClick={onOpenFolder}>
          <FolderOpen />
          {t('team.config.openFolder')}
        </button>
      </div>
      <code className="muted team-path" title={folder}>
        {`${folder}/${CONFIG_FILE}`}
      </code>
      <Warnings
        texts={plan.warnings.map(({ code, agentName: name, detail = '' }) =>
          t(`team.config.planWarning.${code}`, { name, detail }),
        )}
      />
      {isOpen && (
        <PlanBlock title={CONFIG_FILE} action={<CopyButton text={json} />}>
          {json}
        </PlanBlock>
      )}
    </Section>
  )
}
