/*
 * Draws the two groups of team settings, behavior and hooks, as controlled fields. Nothing is
 * stored here: each field shows its part of the draft and hands its new value to change as an edit
 * of that one field. Folders and numbers stay the text that was typed, so a half-typed number can
 * stand in the form. HookFields runs the draft through normalizeTeamSettings to find out which
 * numbers are acceptable, and NumberField shows the allowed range when one isn't.
 */
import { useId } from 'react'
import {
  BUILTIN_TEAM_STYLES,
  normalizeTeamSettings,
  normalizeTeamStyleId,
  TEAM_HOOK_FAILURE_ACTIONS,
  TEAM_HOOK_FOLLOWUP_OWNERS,
  TEAM_HOOKS_MAX_REOPENS_LIMIT,
  TEAM_HOOKS_TIMEOUT_MAX_MS,
  TEAM_HOOKS_TIMEOUT_MIN_MS,
  TEAM_MAX_DIR_LENGTH,
} from '../../../../shared/teams/team-settings'
import type { TeamSettingsReport, TeamStyleEntry } from '../../../../shared/types/teams'
import { SelectField, SettingsRow, Toggle, useRowLabel } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import type { TeamSettingsDraft } from './draft'

/**
 * Indexed with each entry of TEAM_HOOK_FAILURE_ACTIONS, so a new action needs a line here. The
 * text keys don't always match the action: reopen_followup is found under reopenFollowup.
 */
const FAILURE_ACTION_TEXTS = {
  warn: 'teamSettings.failureAction.warn',
  followup: 'teamSettings.failureAction.followup',
  reopen: 'teamSettings.failureAction.reopen',
  reopen_followup: 'teamSettings.failureAction.reopenFollowup',
} as const

interface FieldsProps {
  report: TeamSettingsReport
  draft: TeamSettingsDraft
  /**
   * Takes only the fields that changed; the owner of the draft merges them in.
   */
  change: (edit: Partial<TeamSettingsDraft>) => void
}

/**
 * Each style option carries its normalized id, the form in which offeredStyles compares ids with
 * the draft. An entry whose id can't be normalized is listed under its raw id but can't be picked.
 */
export function BehaviorFields({ report, draft, change }: FieldsProps) {
  const { t } = useTranslation()
  return (
    <section>
      <h3>{t('teamSettings.behaviorSection')}</h3>
      <SettingsRow label={t('teamSettings.styleLabel')} description={t('teamSettings.styleHint')}>
        <SelectField value={draft.style} onChange={(style) => change({ style })}>
          {offeredStyles(report.styles, draft.style).map(({ id, custom }) => (
            // A file may have a name that can't be a style's.
            <option
              key={id}
              value={normalizeTeamStyleId(id) ?? id}
              disabled={!normalizeTeamStyleId(id)}
            >
              {custom ? t('teamSettings.styleCustom', { id }) : id}
            </option>
          ))}
        </SelectField>
      </SettingsRow>
      <SettingsRow
        label={t('teamSettings.autoClaimLabel')}
        description={t('teamSettings.autoClaimHint')}
      >
        <Toggle checked={draft.autoClaim} onChange={(autoClaim) => change({ autoClaim })} />
      </SettingsRow>
      <SettingsRow
        label={t('teamSettings.rootDirLabel')}
        description={t('teamSettings.rootDirHint', { path: report.teamsRoot })}
      >
        <FolderField
          value={draft.rootDir}
          usual={report.teamsRoot}
          onChange={(rootDir) => change({ rootDir })}
        />
      </SettingsRow>
    </section>
  )
}

/** The style in use stays on offer when its file is gone. */
function offeredStyles(styles: TeamStyleEntry[], chosen: string): TeamStyleEntry[] {
  // An empty list from the report falls back on the built-in styles, so the select is never
  // without options.
  const known =
    styles.length > 0 ? styles : BUILTIN_TEAM_STYLES.map((id) => ({ id, custom: false }))
  // Ids are compared after normalizing, so a differently written id of the same style isn't added
  // a second time. If the report lists nothing and the chosen id isn't built in, the result is the
  // built-in styles followed by the chosen one, marked as custom. Without that extra entry the
  // select would have no option for the draft's value and would show another style as chosen.
  return known.some(({ id }) => normalizeTeamStyleId(id) === chosen)
    ? known
    : [...known, { id: chosen, custom: true }]
}

export function HookFields({ report, draft, change }: FieldsProps) {
  const { t } = useTranslation()
  // Normalized on every render just to judge the two numbers: a field that comes back undefined
  // holds text that isn't acceptable. The fields go on showing the draft, not these values.
  const valid = normalizeTeamSettings(draft)
  // Used twice, as the values in the hint and as the limits of the number field, so both name the
  // same range.
  const timeout = { min: TEAM_HOOKS_TIMEOUT_MIN_MS, max: TEAM_HOOKS_TIMEOUT_MAX_MS }
  return (
    <section>
      <h3>{t('teamSettings.hooksSection')}</h3>
      <p className="notice warning small">{t('teamSettings.hooksWarning')}</p>
      <SettingsRow
        label={t('teamSettings.hooksEnabledLabel')}
        description={t('teamSettings.hooksEnabledHint')}
      >
        <Toggle
          checked={draft.hooksEnabled}
          onChange={(hooksEnabled) => change({ hooksEnabled })}
        />
      </SettingsRow>
      <SettingsRow
        label={t('teamSettings.hooksDirLabel')}
        description={t('teamSettings.hooksDirHint', { path: report.hooksDir })}
      >
        <FolderField
          value={draft.hooksDir}
          usual={report.hooksDir}
          onChange={(hooksDir) => change({ hooksDir })}
        />
      </SettingsRow>
      <SettingsRow
        label={t('teamSettings.hooksTimeoutLabel')}
        description={t('teamSettings.hooksTimeoutHint', timeout)}
      >
        <NumberField
          value={draft.hooksTimeoutMs}
          isValid={valid.hooksTimeoutMs !== undefined}
          {...timeout}
          onChange={(hooksTimeoutMs) => change({ hooksTimeoutMs })}
        />
      </SettingsRow>
      <SettingsRow
        label={t('teamSettings.failureActionLabel')}
        description={t('teamSettings.failureActionHint')}
      >
        <SelectField
          value={draft.hooksFailureAction}
          onChange={(hooksFailureAction) => change({ hooksFailureAction })}
        >
          {TEAM_HOOK_FAILURE_ACTIONS.map((action) => (
            <option key={action} value={action}>
              {t(FAILURE_ACTION_TEXTS[action])}
            </option>
          ))}
        </SelectField>
      </SettingsRow>
      <SettingsRow
        label={t('teamSettings.maxReopensLabel')}
        description={t('teamSettings.maxReopensHint')}
      >
        <NumberField
          value={draft.hooksMaxReopensPerTask}
          isValid={valid.hooksMaxReopensPerTask !== undefined}
          min={0}
          max={TEAM_HOOKS_MAX_REOPENS_LIMIT}
          onChange={(hooksMaxReopensPerTask) => change({ hooksMaxReopensPerTask })}
        />
      </SettingsRow>
      <SettingsRow
        label={t('teamSettings.followupOwnerLabel')}
        description={t('teamSettings.followupOwnerHint')}
      >
        <SelectField
          value={draft.hooksFollowupOwner}
          onChange={(hooksFollowupOwner) => change({ hooksFollowupOwner })}
        >
          {TEAM_HOOK_FOLLOWUP_OWNERS.map((owner) => (
            <option key={owner} value={owner}>
              {t(`teamSettings.followupOwner.${owner}`)}
            </option>
          ))}
        </SelectField>
      </SettingsRow>
    </section>
  )
}

/**
 * A text field for a path. When it is empty, the placeholder shows the folder that the report
 * names, which tells the user what is in use without writing it into the draft.
 */
function FolderField({
  value,
  usual,
  onChange,
}: {
  value: string
  usual: string
  onChange: (value: string) => void
}) {
  return (
    <input
      className="team-folder"
      value={value}
      placeholder={usual}
      maxLength={TEAM_MAX_DIR_LENGTH}
      spellCheck={false}
      aria-labelledby={useRowLabel()}
      onChange={({ target }) => onChange(target.value)}
    />
  )
}

/**
 * A plain text input with a numeric keyboard hint, so that an empty or unfinished entry reaches
 * the draft unchanged. It doesn't check or clamp anything itself.
 */
function NumberField({
  value,
  isValid,
  min,
  max,
  onChange,
}: {
  value: string
  /**
   * Decided by the caller, from the normalized settings.
   */
  isValid: boolean
  /**
   * The two limits only fill in the error text; they don't hold back what can be typed.
   */
  min: number
  max: number
  onChange: (value: string) => void
}) {
  const { t } = useTranslation()
  // Ties the error text to the input for screen readers. It is referred to only while the value is
  // invalid, because the paragraph with this id exists only then.
  const problem = useId()
  return (
    <>
      <input
        className="team-number"
        inputMode="numeric"
        value={value}
        aria-labelledby={useRowLabel()}
        aria-invalid={!isValid}
        aria-describedby={isValid ? undefined : problem}
        onChange={({ target }) => onChange(target.value)}
      />
      {!isValid && (
        <p id={problem} role="alert" className="tone error small">
          {t('teamSettings.numberRange', { min, max })}
        </p>
      )}
    </>
  )
}
