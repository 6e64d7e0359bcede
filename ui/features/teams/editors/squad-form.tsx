import { FolderOpen, X } from 'lucide-react'
import { TEAM_SQUAD_WORKSPACE_MAX } from '../../../../shared/teams/role-rules'
import type { TeamSettingsReport, TeamSquad } from '../../../../shared/types/teams'
import { IconButton } from '../../../controls/icon-button'
import { SelectField, SettingsRow, Toggle } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { Basics } from './basics'
import { Field, Section } from './parts'
import { Roster } from './roster'
import { usualStyle } from './squad-draft'
import { type SquadFormProps, SquadPreview } from './squad-preview'

interface Part {
  draft: TeamSquad
  update: (patch: Partial<TeamSquad>) => void
}

export function SquadForm(shown: SquadFormProps) {
  const { draft, report, settings } = shown
  const { t } = useTranslation()
  const write = useAppStore((state) => state.setTeamSquadDraft)
  const update = (patch: Partial<TeamSquad>) => write({ ...draft, ...patch })
  return (
    <>
      <p className="muted">{t('team.config.intro')}</p>
      <Basics scope="config" title={t('team.config.basicsSection')} draft={draft} update={update}>
        <WorkspaceField draft={draft} update={update} />
      </Basics>
      <Behaviour draft={draft} update={update} settings={settings} />
      <Roster
        key={draft.id}
        members={draft.members}
        roles={report.roles}
        onChange={(members) => update({ members })}
      />
      <SquadPreview {...shown} />
    </>
  )
}

function WorkspaceField({ draft: { id, workspacePath }, update }: Part) {
  const { t } = useTranslation()
  const active = useAppStore((state) => state.activeWorkspace?.path)

  async function browse() {
    const title = t('team.config.workspacePickTitle')
    const picked = await window.vellDesktop.system.openDialog({ title }).catch(() => null)
    // Whatever was typed elsewhere in the form meanwhile stays.
    const { teamSquadDraft: now, setTeamSquadDraft } = useAppStore.getState()
    if (picked && now?.id === id) setTeamSquadDraft({ ...now, workspacePath: picked })
  }

  return (
    <Field
      label={t('team.config.workspaceLabel')}
      hint={t('team.config.workspaceHint')}
      beside={
        <div className="team-line">
          {workspacePath && (
            <IconButton
              title={t('team.config.workspaceClear')}
              onClick={() => update({ workspacePath: '' })}
            >
              <X />
            </IconButton>
          )}
          <button type="button" onClick={() => void browse()}>
            <FolderOpen />
            {t('team.config.workspaceBrowse')}
          </button>
        </div>
      }
    >
      <input
        type="text"
        className="mono"
        maxLength={TEAM_SQUAD_WORKSPACE_MAX}
        spellCheck={false}
        title={workspacePath}
        placeholder={
          active
            ? t('team.config.workspacePlaceholder', { path: active })
            : t('team.config.workspacePlaceholderEmpty')
        }
        value={workspacePath}
        onChange={(event) => update({ workspacePath: event.target.value })}
      />
    </Field>
  )
}

function Behaviour({ draft, update, settings }: Part & { settings: TeamSettingsReport | null }) {
  const { t } = useTranslation()
  const { style, autoSummarize } = draft
  const styles = settings?.styles.map(({ id }) => id) ?? []
  return (
    <Section title={t('team.config.styleSection')}>
      <Field label={t('team.config.styleLabel')} hint={t('team.config.styleHint')}>
        <SelectField value={style} onChange={(next) => update({ style: next })}>
          <option value="">{t('team.config.styleFollow', { style: usualStyle(settings) })}</option>
          {styles.map((id) => (
            <option key={id} value={id}>
              {id}
            </option>
          ))}
          {style && !styles.includes(style) && (
            <option value={style}>{`${style} — ${t('team.config.styleMissing')}`}</option>
          )}
        </SelectField>
      </Field>
      <SettingsRow
        label={t('team.config.autoSummaryLabel')}
        description={t('team.config.autoSummaryHint')}
      >
        <Toggle checked={autoSummarize} onChange={(isOn) => update({ autoSummarize: isOn })} />
      </SettingsRow>
      <p className="muted small">{t('team.config.settingsPointer')}</p>
    </Section>
  )
}
