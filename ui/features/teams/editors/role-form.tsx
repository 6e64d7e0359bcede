import { BookOpen } from 'lucide-react'
import { TEAM_ROLE_PROMPT_FILE_NAME, toolsForEngine } from '../../../../shared/teams/role-rules'
import { rolePromptPath } from '../../../../shared/teams/spawn-plan'
import type { TeamRole, TeamRolesReport, TeamRoleWithPrompt } from '../../../../shared/types/teams'
import { wrapFor } from '../../../controls/long-lines'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { Basics } from './basics'
import { type RolePart, Section, Warnings } from './parts'
import { toggled } from './role-draft'
import { RoleFiles } from './role-files'
import { RolePlan } from './role-plan'
import { RoleRuntime } from './role-runtime'
import { RoleSkills } from './role-skills'
import { useRoleSurroundings } from './use-role-surroundings'

/** Every change goes into the draft at once; nothing is stored before the editor saves. */
export function RoleForm({
  draft: { role, prompt },
  report,
  onOpenLibrary,
  onOpenFolder,
}: {
  draft: TeamRoleWithPrompt
  report: TeamRolesReport
  onOpenLibrary: () => void
  onOpenFolder: () => void
}) {
  const { t } = useTranslation()
  const { skills, skillsFailure, models, style } = useRoleSurroundings()
  const write = useAppStore((state) => state.setTeamRoleDraft)
  const update = (patch: Partial<TeamRole>) => write({ role: { ...role, ...patch }, prompt })
  const part = { role, update }
  return (
    <>
      <Basics scope="roles" title={t('team.roles.basicSection')} draft={role} update={update} />
      <Section
        title={t('team.roles.promptSectionLabel', { file: TEAM_ROLE_PROMPT_FILE_NAME })}
        action={
          <button type="button" title={t('team.roles.promptImportHint')} onClick={onOpenLibrary}>
            <BookOpen />
            {t('team.roles.promptImportButton')}
          </button>
        }
      >
        <p className="muted small">{t('team.roles.promptHint')}</p>
        <textarea
          className="mono"
          rows={8}
          spellCheck={false}
          aria-label={t('team.roles.promptSectionLabel', { file: TEAM_ROLE_PROMPT_FILE_NAME })}
          placeholder={t('team.roles.promptPlaceholder')}
          value={prompt}
          wrap={wrapFor(prompt)}
          onChange={(event) => write({ role, prompt: event.target.value })}
        />
        <code className="muted team-path">{rolePromptPath(report.rolesRoot, role.id)}</code>
      </Section>
      <RoleSkills {...part} skills={skills} failure={skillsFailure} />
      <Tools {...part} report={report} />
      <RoleRuntime {...part} models={models} />
      <RoleFiles {...part} prompt={prompt} report={report} onOpenFolder={onOpenFolder} />
      <RolePlan role={role} report={report} style={style} />
    </>
  )
}

/** Tools that this engine doesn't have stay in the role, unseen: the plan names them. */
function Tools({ role, update, report }: RolePart & { report: TeamRolesReport }) {
  const { t } = useTranslation()
  return (
    <Section title={t('team.roles.toolsSection')}>
      <p className="muted small">{t('team.roles.toolsHint')}</p>
      <div className="team-tools">
        {toolsForEngine(report.engine).map((tool) => (
          <label key={tool} className="team-check">
            <input
              type="checkbox"
              checked={role.tools.includes(tool)}
              onChange={({ target }) =>
                update({ tools: toggled(role.tools, tool, target.checked) })
              }
            />
            <code>{tool}</code>
          </label>
        ))}
      </div>
      {role.tools.length === 0 && <Warnings texts={[t('team.roles.noToolsHint')]} />}
    </Section>
  )
}
