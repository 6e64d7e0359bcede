import { FolderOpen, X } from 'lucide-react'
import { TEAM_ENV_KEYS } from '../../../shared/team-settings'
import {
  TEAM_DESCRIPTION_MAX,
  TEAM_NAME_MAX,
  TEAM_SQUAD_WORKSPACE_MAX,
} from '../../../shared/teams/role-rules'
import type { TeamSettingsReport, TeamSquad, TeamSquadsReport } from '../../../shared/types/teams'
import { CopyButton } from '../../controls/copy-button'
import { IconButton } from '../../controls/icon-button'
import { SelectField, SettingsRow, Toggle } from '../../controls/settings-row'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { Field, Section } from './parts'
import { Roster } from './roster'
import { teamSettingsEnv } from './squad-draft'
import { SquadPreview } from './squad-preview'

interface Part {
  draft: TeamSquad
  update: (patch: Partial<TeamSquad>) => void
}

export function SquadForm({
  draft,
  report,
  settings,
  ...preview
}: {
  draft: TeamSquad
  report: TeamSquadsReport
  settings: TeamSettingsReport | null
  isPreviewOpen: boolean
  onTogglePreview: () => void
  onOpenFolder: () => void
}) {
  const { t } = useTranslation()
  const write = useAppStore((state) => state.setTeamSquadDraft)
  const update = (patch: Partial<TeamSquad>) => write({ ...draft, ...patch })
  return (
    <>
      <p className="muted">{t('team.config.intro')}</p>
      <Basics draft={draft} update={update} />
      <Behaviour draft={draft} update={update} settings={settings} />
      <Roster
        key={draft.id}
        members={draft.members}
        roles={report.roles}
        onChange={(members) => update({ members })}
      />
      <SquadPreview draft={draft} report={report} settings={settings} {...preview} />
    </>
  )
}

function Basics({ draft, update }: Part) {
  const { t } = useTranslation()
  return (
    <Section title={t('team.config.basicsSection')}>
      <Field
        label={t('team.config.idLabel')}
        hint={t('team.config.idHint')}
        beside={<CopyButton text={draft.id} />}
      >
        <input type="text" className="mono" readOnly value={draft.id} />
      </Field>
      <Field label={t('team.config.nameLabel')}>
        <input
          type="text"
          maxLength={TEAM_NAME_MAX}
          spellCheck={false}
          placeholder={t('team.config.namePlaceholder')}
          value={draft.name}
          onChange={(event) => update({ name: event.target.value })}
        />
      </Field>
      <Field label={t('team.config.descriptionLabel')}>
        <textarea
          rows={2}
          maxLength={TEAM_DESCRIPTION_MAX}
          placeholder={t('team.config.descriptionPlaceholder')}
          value={draft.description}
          onChange={(event) => update({ description: event.target.value })}
        />
      </Field>
      <WorkspaceField draft={draft} update={update} />
    </Section>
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
  const usual = teamSettingsEnv(settings, TEAM_ENV_KEYS.style) || 'normal'
  return (
    <Section title={t('team.config.styleSection')}>
      <Field label={t('team.config.styleLabel')} hint={t('team.config.styleHint')}>
        <SelectField value={style} onChange={(next) => update({ style: next })}>
          <option value="">{t('team.config.styleFollow', { style: usual })}</option>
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
