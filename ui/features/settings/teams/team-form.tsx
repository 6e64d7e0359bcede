/*
 * Holds the form for the team settings and saves it apart from the page's common save button. The
 * draft is made afresh on each render from the report's settings with the user's edits laid over
 * them, and its normalized form decides whether saving is possible and is what gets sent. A
 * successful save hands the new report up through onReport and drops the edits that it covered.
 * The outcome of the last action decides which message stands beside the buttons.
 */
import { FolderOpen, LoaderCircle, RotateCw, Save } from 'lucide-react'
import { useState } from 'react'
import { normalizeTeamSettings, TEAM_ENV_KEYS } from '../../../../shared/teams/team-settings'
import type { TeamEnvSourceRow, TeamSettingsReport } from '../../../../shared/types/teams'
import { useBusy } from '../../../controls/use-busy'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { restartAgent } from '../restart-agent'
import { useOwnSave } from '../use-own-save'
import { draftFromSettings, editsSince, type TeamSettingsDraft } from './draft'
import { BehaviorFields, HookFields } from './team-fields'

type Outcome = 'saved' | { error: string } | null

/**
 * The satisfies clause makes the compiler reject this table when a source has no class here.
 */
const SOURCE_LOOKS = {
  app: 'badge team-source-app',
  environment: 'badge team-source-environment',
  dotenv: 'badge',
  default: 'muted',
} as const satisfies Record<TeamEnvSourceRow['source'], string>

/** Edits are kept beside what is stored, so that a newer report leaves them alone. */
export function TeamForm({
  report,
  onReport,
}: {
  report: TeamSettingsReport
  onReport: (report: TeamSettingsReport) => void
}) {
  const { t } = useTranslation()
  // Holds only fields that were touched; an untouched field follows the stored value.
  const [edits, setEdits] = useState<Partial<TeamSettingsDraft>>({})
  const [outcome, setOutcome] = useState<Outcome>(null)
  const { isBusy, run } = useBusy()
  const stored = draftFromSettings(report.settings)
  const draft = { ...stored, ...edits }
  // A field that was changed and then typed back to its stored value doesn't count as edited.
  const isEdited = Object.keys(editsSince(stored, edits)).length > 0
  // Registered under the same title key that the list of sections uses for this section.
  const saveButton = useOwnSave('settings.sections.team', isEdited)
  const settings = normalizeTeamSettings(draft)
  const error = outcome !== null && outcome !== 'saved' ? outcome.error : null
  // Typing after a save puts a key into edits, which takes the saved hint away without resetting
  // the outcome.
  const isSaved = outcome === 'saved' && Object.keys(edits).length === 0
  // Text that can't be read as an allowed number normalizes to undefined, and the save button
  // stays disabled until it is corrected.
  const isValid =
    settings.hooksTimeoutMs !== undefined && settings.hooksMaxReopensPerTask !== undefined

  async function save() {
    try {
      onReport(await window.vellDesktop.team.save(settings))
      // Here draft is still the one that was sent, while now holds the latest edits. If a timeout
      // was sent as '5000' and changed to '6000' during the save, '6000' stays as an edit; fields
      // that still equal what was sent are dropped and show the stored value again.
      setEdits((now) => editsSince(draft, now))
      setOutcome('saved')
    } catch (reason) {
      // The edits are left alone on failure, so nothing typed is lost and the save can be tried
      // again.
      setOutcome({ error: formatIpcError(reason) })
    }
  }

  async function openRoot() {
    // A rejected call is turned into its text, so both ways of failing arrive as a message; an
    // empty answer means that there is nothing to report.
    const failure = await window.vellDesktop.team.openRoot().catch(formatIpcError)
    if (failure) setOutcome({ error: failure })
  }

  const fields = {
    report,
    draft,
    // Merges into the latest edits and not those of this render, so changes in quick succession
    // don't overwrite each other.
    change: (edit: Partial<TeamSettingsDraft>) => setEdits((before) => ({ ...before, ...edit })),
  }
  return (
    <>
      <BehaviorFields {...fields} />
      <HookFields {...fields} />
      <EnvironmentTable rows={report.env} />
      <div className="settings-line">
        <p className="muted small team-root">
          {t('teamSettings.teamsOnDiskLabel', {
            total: report.teamsTotal,
            path: report.teamsRoot,
          })}
        </p>
        <button type="button" title={t('teamSettings.openRootTitle')} onClick={openRoot}>
          <FolderOpen />
          {t('teamSettings.openRoot')}
        </button>
      </div>
      <div className="settings-line">
        <button
          ref={saveButton}
          type="button"
          className="primary"
          disabled={!isValid || isBusy}
          onClick={() => run(save())}
        >
          {isBusy ? <LoaderCircle className="spinning" /> : <Save />}
          {t('common.save')}
        </button>
        <button type="button" onClick={() => void restartAgent()}>
          <RotateCw />
          {t('teamSettings.restartNow')}
        </button>
        {error !== null ? (
          <p role="alert" className="tone error small">
            {error}
          </p>
        ) : (
          <p role="status" className="muted small">
            {t(isSaved ? 'teamSettings.savedHint' : 'teamSettings.restartHint')}
          </p>
        )}
      </div>
      <div className="muted small">
        <p>{t('teamSettings.envKeyNote', { key: TEAM_ENV_KEYS.style })}</p>
        <p>{t('teamSettings.noSpawnDefaults')}</p>
      </div>
    </>
  )
}

/**
 * Lists each environment key with its value and where that value comes from. An empty value is
 * shown as a dash, so the row doesn't look broken, and long keys and values can be read in full in
 * their titles.
 */
function EnvironmentTable({ rows }: { rows: TeamEnvSourceRow[] }) {
  const { t } = useTranslation()
  return (
    <section aria-label={t('teamSettings.envSection')}>
      <div className="settings-line">
        <h3>{t('teamSettings.envSection')}</h3>
        <p className="muted small">{t('teamSettings.envHint')}</p>
      </div>
      <ul className="team-env">
        {rows.map(({ key, value, source }) => (
          <li key={key}>
            <code className="truncate" title={key}>
              {key}
            </code>
            <span className="truncate" title={value}>
              {value || '—'}
            </span>
            <span className={SOURCE_LOOKS[source]}>{t(`teamSettings.source.${source}`)}</span>
          </li>
        ))}
      </ul>
    </section>
  )
}
