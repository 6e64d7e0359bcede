import './rules.css'
import { Copy, Download, Plus, ShieldAlert, ShieldCheck, Trash2, Upload } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import type { PermissionRule, PermissionScope } from '../../../../shared/types/permissions'
import { unlessDoubled } from '../../../controls/double-click'
import { IconButton } from '../../../controls/icon-button'
import { MoreItems } from '../../../controls/more-items'
import { SelectField } from '../../../controls/settings-row'
import { useTranslation } from '../../../i18n'
import type { RulesProblem } from '../form'
import { emptyRule } from './rule-list'

/** A repository can bring thousands. All of them count, and are saved with the drawn ones. */
const RULES_AT_ONCE = 200
const TOOL_SUGGESTIONS = ['*', 'bash', 'edit', 'write', 'read', 'grep']

interface EditorProps {
  rules: PermissionRule[]
  onChange: (rules: PermissionRule[]) => void
  onImport: () => void
  onExport: () => void
  scope: PermissionScope
  workspaceExists: boolean
  onCopyFromGlobal: () => void
  onRemoveWorkspace: () => void
  workspaceActive: boolean
  workspaceTrusted: boolean
  workspaceHasAllowRules: boolean
  onSetWorkspaceTrust: (trusted: boolean) => void
  loadError: string | null
  actionError: RulesProblem | null
}

/** One scope's rules, line by line. */
export function PermissionRulesEditor(props: EditorProps) {
  const { rules, onChange, scope, workspaceExists, loadError, actionError } = props
  const { t } = useTranslation()
  const suggestions = useId()
  const alert = useRef<HTMLParagraphElement>(null)
  const [most, setMost] = useState(RULES_AT_ONCE)
  // The last ones, for a new rule comes at the end.
  const undrawn = Math.max(0, rules.length - most)
  // "Save Settings" is pressed anywhere on the screen.
  useEffect(() => {
    if (actionError) alert.current?.scrollIntoView({ block: 'nearest' })
  }, [actionError])
  return (
    <div className="rules-editor">
      <div className="settings-line">
        <p className="muted small rules-legend">{t('permissionRules.legend')}</p>
        <span className="settings-line">
          {scope === 'workspace' && (
            <button
              type="button"
              title={t('permissionRules.copyFromGlobalTitle')}
              onClick={props.onCopyFromGlobal}
            >
              <Copy />
              {t('permissionRules.copyFromGlobalButton')}
            </button>
          )}
          <button type="button" title={t('permissionRules.importTitle')} onClick={props.onImport}>
            <Upload />
            {t('common.import')}
          </button>
          <button type="button" title={t('permissionRules.exportTitle')} onClick={props.onExport}>
            <Download />
            {t('common.export')}
          </button>
        </span>
      </div>
      {scope === 'workspace' && props.workspaceActive && <TrustBanner {...props} />}
      {scope === 'workspace' && workspaceExists && (
        <button
          type="button"
          className="rules-remove-all"
          title={t('permissionRules.removeWorkspaceRulesTitle')}
          onClick={props.onRemoveWorkspace}
        >
          <Trash2 />
          {t('permissionRules.removeWorkspaceRulesButton')}
        </button>
      )}
      {scope === 'global' && workspaceExists && (
        <p className="notice info small">{t('permissionRules.workspaceOverrideNotice')}</p>
      )}
      {loadError && (
        <p role="alert" className="notice error small">
          {t('permissionRules.loadErrorMessage', { error: loadError })}
        </p>
      )}
      {rules.length === 0 && <p className="muted small">{t('permissionRules.noRules')}</p>}
      <datalist id={suggestions}>
        {TOOL_SUGGESTIONS.map((tool) => (
          <option key={tool} value={tool} />
        ))}
      </datalist>
      <MoreItems count={undrawn} onShow={() => setMost(most + RULES_AT_ONCE)} />
      {rules.slice(undrawn).map((rule, place) => {
        const at = undrawn + place
        return (
          <RuleLine
            key={at}
            rule={rule}
            index={at + 1}
            suggestions={suggestions}
            onChange={(changed) => onChange(rules.with(at, changed))}
            onRemove={() => onChange(rules.toSpliced(at, 1))}
          />
        )
      })}
      <button type="button" className="rules-add" onClick={() => onChange([...rules, emptyRule()])}>
        <Plus />
        {t('permissionRules.addRuleButton')}
      </button>
      {actionError && (
        <p ref={alert} role="alert" className="notice error small rules-problem">
          {actionError.text}
        </p>
      )}
    </div>
  )
}

function TrustBanner({
  workspaceTrusted: trusted,
  workspaceHasAllowRules: hasAllowRules,
  onSetWorkspaceTrust,
}: EditorProps) {
  const { t } = useTranslation()
  const tone = trusted ? 'success' : hasAllowRules ? 'warning' : ''
  return (
    <div className={`notice small settings-line ${tone}`}>
      {trusted ? <ShieldCheck /> : <ShieldAlert />}
      <span className="rules-legend">
        {trusted
          ? t('permissionRules.trustedMessage')
          : hasAllowRules
            ? t('permissionRules.untrustedWithAllowRulesMessage')
            : t('permissionRules.untrustedMessage')}
      </span>
      <button type="button" onClick={() => onSetWorkspaceTrust(!trusted)}>
        {trusted
          ? t('permissionRules.revokeTrustButton')
          : t('permissionRules.trustWorkspaceButton')}
      </button>
    </div>
  )
}

function RuleLine({
  rule,
  index,
  suggestions,
  onChange,
  onRemove,
}: {
  rule: PermissionRule
  index: number
  suggestions: string
  onChange: (rule: PermissionRule) => void
  onRemove: () => void
}) {
  const { t } = useTranslation()
  return (
    <div className="rules-line">
      <SelectField
        value={rule.action}
        label={t('permissionRules.rowActionAria', { index })}
        onChange={(action) => onChange({ ...rule, action: action === 'deny' ? 'deny' : 'allow' })}
      >
        <option value="allow">{t('permissionRules.action.allow')}</option>
        <option value="deny">{t('permissionRules.action.deny')}</option>
      </SelectField>
      <input
        value={rule.tool}
        list={suggestions}
        placeholder={t('permissionRules.toolPlaceholder')}
        aria-label={t('permissionRules.rowToolAria', { index })}
        onChange={({ target }) => onChange({ ...rule, tool: target.value })}
      />
      <input
        className="mono"
        value={rule.match ?? ''}
        placeholder={t('permissionRules.patternPlaceholder')}
        aria-label={t('permissionRules.rowPatternAria', { index })}
        onChange={({ target }) => onChange({ ...rule, match: target.value })}
      />
      <IconButton
        title={t('permissionRules.removeRuleTitle')}
        label={t('permissionRules.removeRuleAria', { index })}
        onClick={unlessDoubled(onRemove)}
      >
        <Trash2 />
      </IconButton>
    </div>
  )
}
