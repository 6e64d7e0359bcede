import { BookOpen } from 'lucide-react'
import {
  TEAM_DESCRIPTION_MAX,
  TEAM_NAME_MAX,
  TEAM_ROLE_PROMPT_FILE_NAME,
  toolsForEngine,
} from '../../../shared/teams/role-rules'
import { rolePromptPath } from '../../../shared/teams/spawn-plan'
import type { TeamRole, TeamRolesReport, TeamRoleWithPrompt } from '../../../shared/types/teams'
import { CopyButton } from '../../controls/copy-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { Field, type RolePart, Section, Warnings } from './parts'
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
      <Basics {...part} />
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

function Basics({ role, update }: RolePart) {
  const { t } = useTranslation()
  return (
    <Section title={t('team.roles.basicSection')}>
      <Field
        label={t('team.roles.idLabel')}
        hint={t('team.roles.idHint')}
        beside={<CopyButton text={role.id} />}
      >
        <input type="text" className="mono" readOnly value={role.id} />
      </Field>
      <Field label={t('team.roles.nameLabel')}>
        <input
          type="text"
          maxLength={TEAM_NAME_MAX}
          spellCheck={false}
          placeholder={t('team.roles.namePlaceholder')}
          value={role.name}
          onChange={(event) => update({ name: event.target.value })}
        />
      </Field>
      <Field label={t('team.roles.descriptionLabel')}>
        <textarea
          rows={2}
          maxLength={TEAM_DESCRIPTION_MAX}
          placeholder={t('team.roles.descriptionPlaceholder')}
          value={role.description}
          onChange={(event) => update({ description: event.target.value })}
        />
      </Field>
    </Section>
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
