/*
 * Renders a finished diagnostics report as a column of titled cards. ReportSections hands the
 * whole report to each section, which picks its own fields out of it; nothing is fetched or
 * changed here. The sections turn those fields into translated texts and choose a tone where a
 * value deserves attention. Apart from the report, only the agent's label is read from the store.
 */
import type {
  AppLogEntry,
  DiagnosticsReport,
  ProviderKeySummary,
} from '../../../shared/types/extensions'
import { formatRelativeTime } from '../../controls/relative-time'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { processStatusLabel, resolutionSourceLabel, selectAgentLabel } from '../../store/labels'
import { DiagRow, DiagSection, StatusGlyph, type Tone, Toned } from './parts'

/**
 * How many log entries are drawn at most. Of 45 entries, slice(-30) keeps those at indexes 15 to
 * 44; a list of 30 or fewer is shown whole.
 */
const SHOWN_ERRORS = 30

export const ReportSections = ({ report }: { report: DiagnosticsReport }) => (
  <div className="diagnostics-report">
    <Application report={report} />
    <AgentBinary report={report} />
    <Workspaces report={report} />
    <Providers report={report} />
    <Permissions report={report} />
    <Storage report={report} />
    <RecentErrors report={report} />
  </div>
)

/**
 * Sections take the whole report because some need more than one of its fields, as AgentBinary
 * does with the binary and the version.
 */
interface SectionProps {
  report: DiagnosticsReport
}

function Application({ report: { app } }: SectionProps) {
  const { t } = useTranslation()
  return (
    <DiagSection title={t('diagnostics.sections.application')}>
      <DiagRow label={t('diagnostics.fields.appVersion')} value={app.version} />
      <DiagRow label={t('diagnostics.fields.electron')} value={app.shell} />
      <DiagRow label={t('diagnostics.fields.chromium')} value={app.browser} />
      <DiagRow label={t('diagnostics.fields.node')} value={app.runtime} />
      <DiagRow label={t('diagnostics.fields.platform')} value={app.platform} />
    </DiagSection>
  )
}

/**
 * A null version gets the text for an unknown one and a warning tone; other versions stay
 * uncoloured. The row on the Node binary appears only when useNode is set, and turns to error when
 * that binary was not found. The failure and the rejected override are independent notices, so
 * both can stand above the rows at once.
 */
function AgentBinary({ report: { vellBinary: binary, vellVersion } }: SectionProps) {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const yesNo = (value: boolean) => t(value ? 'common.yes' : 'common.no')
  return (
    <DiagSection title={t('diagnostics.sections.binaryTitle', { agent })}>
      {binary.failureReason && (
        <p className="notice error small diagnostics-text">{binary.failureReason}</p>
      )}
      {binary.rejectedOverride && (
        <p className="notice warning small diagnostics-text">
          {t('diagnostics.fields.rejectedOverride', { path: binary.rejectedOverride })}
        </p>
      )}
      <DiagRow
        label={t('diagnostics.fields.binaryFound')}
        value={yesNo(binary.found)}
        tone={binary.found ? 'success' : 'error'}
      />
      <DiagRow
        label={t('diagnostics.fields.engineVersion', { agent })}
        value={vellVersion ?? t('diagnostics.fields.unknownVersion')}
        tone={vellVersion === null ? 'warning' : undefined}
      />
      <DiagRow label={t('diagnostics.fields.script')} value={binary.script} mono />
      <DiagRow
        label={t('diagnostics.fields.resolutionSource')}
        value={resolutionSourceLabel(binary.source, t)}
      />
      {binary.useNode && (
        <DiagRow
          label={t('diagnostics.fields.nodeBinary')}
          value={binary.nodeBinary}
          tone={binary.nodeFound ? undefined : 'error'}
          mono
        />
      )}
      <DiagRow label={t('diagnostics.fields.needsShell')} value={yesNo(binary.needsShell)} />
      <DiagRow
        label={t('diagnostics.fields.pathEntriesSearched')}
        value={String(binary.pathEntryCount)}
      />
    </DiagSection>
  )
}

/**
 * The state of a path has three values: true, false for a missing folder, and null for one that
 * gets the "silent" text. The glyph shows an error for both of the latter, but the texts compare
 * strictly with false and null. A plain negation would match both and print the wrong text beside
 * the right one.
 */
function Workspaces({ report: { workspaces } }: SectionProps) {
  const { t } = useTranslation()
  return (
    <DiagSection title={t('diagnostics.sections.workspaces')}>
      {workspaces.length === 0 && <p className="muted">{t('diagnostics.noWorkspaces')}</p>}
      {workspaces.map(({ id, name, path, pathExists, trusted, vellStatus }) => (
        <div key={id} className="diagnostics-line">
          <StatusGlyph tone={pathExists ? 'success' : 'error'} />
          <span>{name}</span>
          <span className="mono small muted truncate" title={path}>
            {path}
          </span>
          {pathExists === false && (
            <Toned tone="error">{t('diagnostics.workspacePathMissing')}</Toned>
          )}
          {pathExists === null && (
            <Toned tone="error">{t('diagnostics.workspacePathSilent')}</Toned>
          )}
          {trusted && <Toned tone="success">{t('diagnostics.workspaceTrustedBadge')}</Toned>}
          <span className="muted">{processStatusLabel(vellStatus, t)}</span>
        </div>
      ))}
    </DiagSection>
  )
}

/**
 * The satisfies clause makes the compiler demand an entry for each key state, so a new state in
 * the shared type fails to build until it is given a label here. With "as const" the labels keep
 * their literal types instead of widening to string. An undefined tone leaves the text uncoloured.
 */
const KEY_STATES = {
  literal: { label: 'diagnostics.keyState.literal', tone: 'success' },
  'env-set': { label: 'diagnostics.keyState.envSet', tone: 'success' },
  'env-missing': { label: 'diagnostics.keyState.envMissing', tone: 'error' },
  shell: { label: 'diagnostics.keyState.shell', tone: undefined },
  none: { label: 'diagnostics.keyState.none', tone: undefined },
} as const satisfies Record<
  ProviderKeySummary['keyState'],
  { label: string; tone: Tone | undefined }
>

/**
 * The error and the list are drawn independently: if the report has both, the warning line stands
 * above the providers. The note on having no providers needs the error to be absent and the list
 * to be null, undefined or empty, so a failed read isn't presented as an empty list.
 */
function Providers({ report: { providers, providersError } }: SectionProps) {
  const { t } = useTranslation()
  return (
    <DiagSection title={t('diagnostics.sections.providers')}>
      {providersError ? (
        <div className="diagnostics-line">
          <StatusGlyph tone="warning" />
          {providersError}
        </div>
      ) : (
        !providers?.length && <p className="muted">{t('diagnostics.noCustomProviders')}</p>
      )}
      {providers?.map(({ name, modelCount, keyState, envVar }) => {
        // The glyph can't go without a tone, so the states "shell" and "none" fall back to the
        // success icon while their text stays uncoloured. The name of a variable, when there is
        // one, follows the label: KEY becomes " ($KEY)".
        const { label, tone } = KEY_STATES[keyState]
        return (
          <div key={name} className="diagnostics-line">
            <StatusGlyph tone={tone ?? 'success'} />
            <span>{name}</span>
            <span className="muted">
              {t('diagnostics.providerModelCount', { count: modelCount })}
            </span>
            <span className="diagnostics-end" title={envVar && `$${envVar}`}>
              <Toned tone={tone}>
                {t(label)}
                {envVar && ` ($${envVar})`}
              </Toned>
            </span>
          </div>
        )
      })}
    </DiagSection>
  )
}

/**
 * A count of 0 is a valid result and is shown as 0, which is why the fallback uses ?? and not ||.
 * A null count means that the rules could not be read, and the row then carries the error or,
 * without one, a text for an unknown error.
 */
function Permissions({ report: { permissions } }: SectionProps) {
  const { t } = useTranslation()
  const { mode, globalRuleCount, globalRulesError, workspace } = permissions
  // Allow rules are tested before workspace rules, as the more specific text must win when both
  // flags are set. The row on trust is left out without a workspace path, and warns only when
  // there are allow rules in a workspace that isn't trusted.
  const { hasWorkspaceRules, hasAllowRules, trusted, workspacePath } = workspace
  return (
    <DiagSection title={t('diagnostics.sections.permissions')}>
      <DiagRow label={t('diagnostics.fields.mode')} value={t(`permissionMode.${mode}.label`)} />
      <DiagRow
        label={t('diagnostics.fields.globalRules')}
        value={
          globalRuleCount ??
          t('diagnostics.fields.globalRulesInvalid', {
            error: globalRulesError ?? t('diagnostics.fields.unknownError'),
          })
        }
        tone={globalRuleCount === null ? 'error' : undefined}
      />
      <DiagRow
        label={t('diagnostics.fields.workspaceRules')}
        value={
          hasAllowRules
            ? t('diagnostics.fields.workspaceRulesPresentWithAllowRules')
            : hasWorkspaceRules
              ? t('diagnostics.fields.workspaceRulesPresent')
              : t('diagnostics.fields.workspaceRulesNone')
        }
      />
      {workspacePath && (
        <DiagRow
          label={t('diagnostics.fields.workspaceTrust')}
          value={t(
            trusted ? 'diagnostics.workspaceTrustedBadge' : 'diagnostics.workspaceNotTrustedBadge',
          )}
          tone={hasAllowRules && !trusted ? 'warning' : undefined}
        />
      )}
    </DiagSection>
  )
}

/**
 * A sessions folder that doesn't exist is marked as a warning, not as an error; the other two
 * paths are shown without being judged.
 */
function Storage({ report: { storage } }: SectionProps) {
  const { t } = useTranslation()
  return (
    <DiagSection title={t('diagnostics.sections.storage')}>
      <DiagRow label={t('diagnostics.fields.guiDataDir')} value={storage.guiDataDir} mono />
      <DiagRow label={t('diagnostics.fields.settingsFile')} value={storage.settingsPath} mono />
      <DiagRow
        label={t('diagnostics.fields.sessionsRoot')}
        value={storage.sessionsRoot}
        tone={storage.sessionsRootExists ? undefined : 'warning'}
        mono
      />
    </DiagSection>
  )
}

/**
 * Ages are counted from the time of the report, not from the clock, so an entry logged five
 * minutes before it keeps that age however long the page stays open.
 */
function RecentErrors({ report: { recentErrors, generatedAt } }: SectionProps) {
  const { t } = useTranslation()
  return (
    <DiagSection title={t('diagnostics.sections.recentErrors')}>
      {recentErrors.length === 0 && <p className="muted">{t('diagnostics.noRecentErrors')}</p>}
      {recentErrors.slice(-SHOWN_ERRORS).map((entry, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a report never changes
        <LogEntryRow key={at} entry={entry} now={generatedAt} />
      ))}
    </DiagSection>
  )
}

/**
 * Levels other than "error" share the warning colour, but the badge still spells out the entry's
 * own level. The detail is reachable only as the tooltip of the row.
 */
const LogEntryRow = ({ entry, now }: { entry: AppLogEntry; now: number }) => (
  <div className="diagnostics-line small" title={entry.detail}>
    <span className={`badge ${entry.level === 'error' ? 'error' : 'warning'}`}>
      {entry.level.toUpperCase()}
    </span>
    <span className="muted">{formatRelativeTime(entry.ts, now)}</span>
    <span className="muted">[{entry.scope}]</span>
    <span className="diagnostics-text">{entry.message}</span>
  </div>
)
