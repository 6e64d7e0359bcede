import { FolderOpen } from 'lucide-react'
import { TEAM_ROLE_PROMPT_FILE_NAME } from '../../../../shared/teams/role-rules'
import type { TeamRolesReport } from '../../../../shared/types/teams'
import { CopyButton } from '../../../controls/copy-button'
import { SettingsRow, Toggle } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { PlanBlock, type RolePart, Section } from './parts'

export function RoleFiles({
  role,
  update,
  prompt,
  report,
  onOpenFolder,
}: RolePart & { prompt: string; report: TeamRolesReport; onOpenFolder: () => void }) {
  const { t } = useTranslation()
  const { showConfigFile } = role.ui
  const json = showConfigFile ? JSON.stringify(role, null, 2) : ''
  return (
    <Section title={t('team.roles.configSection')}>
      <SettingsRow
        label={t('team.roles.showConfigFileLabel')}
        description={t('team.roles.showConfigFileHint')}
      >
        <Toggle
          checked={showConfigFile}
          onChange={(isShown) => update({ ui: { showConfigFile: isShown } })}
        />
      </SettingsRow>
      <div className="team-line">
        <button type="button" onClick={onOpenFolder}>
          <FolderOpen />
          {t('team.roles.openFolder')}
        </button>
        <code className="muted truncate" title={report.rolesRoot}>
          {report.rolesRoot}
        </code>
      </div>
      {showConfigFile && (
        <>
          <PlanBlock title="role.json" action={<CopyButton text={json} />}>
            {json}
          </PlanBlock>
          <PlanBlock title={TEAM_ROLE_PROMPT_FILE_NAME}>
            {prompt || t('team.roles.promptEmpty')}
          </PlanBlock>
        </>
      )}
    </Section>
  )
}
