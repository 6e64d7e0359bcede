import { useMemo } from 'react'
import {
  TEAM_ROLE_CONTEXT_MODES,
  TEAM_ROLE_THINKING_LEVELS,
  TEAM_ROLE_WORKSPACE_MODES,
} from '../../../../shared/teams/role-rules'
import type { ConfiguredModel } from '../../../../shared/types/extensions'
import { MAX_OPTIONS, MoreOptions } from '../../../controls/more-items'
import { SelectField } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { Choice, Field, type RolePart, Section } from './parts'
import { modelGroups } from './role-draft'

export function RoleRuntime({
  role,
  update,
  models,
}: RolePart & { models: ConfiguredModel[] | null | undefined }) {
  const { t } = useTranslation()
  const groups = useMemo(() => modelGroups(models ?? [], role.model), [models, role.model])
  const modelHint =
    models === null ? 'modelUnavailable' : models?.length === 0 ? 'modelEmpty' : 'modelHint'
  return (
    <Section title={t('team.roles.runtimeSection')}>
      <Field label={t('team.roles.modelLabel')} hint={t(`team.roles.${modelHint}`)}>
        <SelectField
          value={role.model ?? ''}
          onChange={(model) => update({ model: model || null })}
        >
          <option value="">{t('team.roles.modelInherit')}</option>
          {groups.map(({ provider, models: offered }) => (
            <optgroup key={provider} label={provider || t('team.roles.modelUnknownProvider')}>
              {offered
                .filter(({ value }, at) => at < MAX_OPTIONS || value === role.model)
                .map(({ id, value, isConfigured }) => (
                  <option key={value} value={value}>
                    {isConfigured ? id : `${id} — ${t('team.roles.modelNotConfigured')}`}
                  </option>
                ))}
              <MoreOptions count={offered.length - MAX_OPTIONS} />
            </optgroup>
          ))}
        </SelectField>
      </Field>
      <div className="team-columns">
        <Field label={t('team.roles.thinkingLabel')} hint={t('team.roles.thinkingHint')}>
          <Choice
            values={['', ...TEAM_ROLE_THINKING_LEVELS]}
            chosen={role.thinking ?? ''}
            text={(level) =>
              t(level ? `team.roles.thinking.${level}` : 'team.roles.thinkingInherit')
            }
            onChoose={(level) => update({ thinking: level || null })}
          />
        </Field>
        <Field
          label={t('team.roles.contextLabel')}
          hint={t(`team.roles.context.${role.contextMode}Hint`)}
        >
          <Choice
            values={TEAM_ROLE_CONTEXT_MODES}
            chosen={role.contextMode}
            text={(mode) => t(`team.roles.context.${mode}`)}
            onChoose={(contextMode) => update({ contextMode })}
          />
        </Field>
        <Field
          label={t('team.roles.workspaceLabel')}
          hint={t(`team.roles.workspace.${role.workspaceMode}Hint`)}
        >
          <Choice
            values={TEAM_ROLE_WORKSPACE_MODES}
            chosen={role.workspaceMode}
            text={(mode) => t(`team.roles.workspace.${mode}`)}
            onChoose={(workspaceMode) => update({ workspaceMode })}
          />
        </Field>
      </div>
    </Section>
  )
}
