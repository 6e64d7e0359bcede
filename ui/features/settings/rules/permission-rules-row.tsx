import { useEffect, useState } from 'react'
import type { PermissionScope } from '../../../../shared/types/permissions'
import { SettingsRow } from '../../../controls/settings-row'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { useSettingsForm } from '../form'
import { PermissionRulesEditor } from './permission-rules-editor'
import { normalizedRules } from './rule-list'
import { useSavedRules } from './use-saved-rules'

const SCOPES: readonly PermissionScope[] = ['global', 'workspace']

export function PermissionRulesRow() {
  const { t } = useTranslation()
  const folder = useAppStore(({ activeWorkspace }) => activeWorkspace?.path)
  const drafts = useAppStore((state) => state.permissionRulesDrafts)
  const { setPermissionRulesDraft, requestConfirm } = useAppStore.getState()
  const { rulesProblem, setRulesProblem } = useSettingsForm()
  const [scope, setScope] = useState<PermissionScope>('global')
  const { saved, status, isReading, reload } = useSavedRules(folder, drafts)
  const { permissionRules } = window.vellDesktop

  useEffect(() => {
    if (rulesProblem) setScope(rulesProblem.scope)
  }, [rulesProblem])

  const rulesOf = (shown: PermissionScope) => drafts[shown]?.rules ?? saved[shown].rules
  const rules = rulesOf(scope)
  const report = (text: string) => setRulesProblem({ scope, text })
  const change = (next: typeof rules, changed = scope) => {
    setRulesProblem(null)
    setPermissionRulesDraft(changed, {
      rules: next,
      basis: drafts[changed]?.basis ?? saved[changed].rules,
    })
  }
  const edit: typeof change = (next, changed = scope) => {
    // A draft of what was there before would bring back what has gone since.
    if (drafts[changed] || !isReading()) change(next, changed)
  }

  async function importRules() {
    const answer = await permissionRules.importFromFile()
    // They were meant for the project that was open when the dialog was.
    const isMeant = scope === 'global' || useAppStore.getState().activeWorkspace?.path === folder
    if (answer.ok) {
      if (isMeant) change(answer.rules)
    } else if (!('canceled' in answer)) {
      report(answer.error || t('settings.permissionRules.importFailed'))
    }
  }

  async function exportRules() {
    const answer = await permissionRules.exportToFile(normalizedRules(rules))
    if (!answer.ok && !('canceled' in answer)) {
      report(answer.error || t('settings.permissionRules.exportFailed'))
    }
  }

  async function removeWorkspaceRules() {
    const isWanted = await requestConfirm({
      title: t('settings.permissionRules.removeWorkspaceConfirmTitle'),
      message: t('settings.permissionRules.removeWorkspaceConfirmMessage'),
      confirmLabel: t('common.remove'),
      danger: true,
    })
    if (!isWanted) return
    const answer = await permissionRules.removeWorkspace(folder)
    if (!answer.ok) return report(answer.error)
    if (useAppStore.getState().activeWorkspace?.path === folder) {
      setPermissionRulesDraft('workspace', null)
    }
    reload()
  }

  return (
    <SettingsRow
      stack
      label={t('settings.permissionRules.label')}
      description={t('settings.permissionRules.description')}
    >
      <div
        role="tablist"
        className="rules-tabs"
        aria-label={t('settings.permissionRules.scopeTabListAriaLabel')}
      >
        {SCOPES.map((option) => (
          <button
            key={option}
            type="button"
            role="tab"
            className="quiet"
            aria-selected={option === scope}
            onClick={() => {
              setScope(option)
              setRulesProblem(null)
              if (!drafts[option]) reload()
            }}
          >
            {option === 'global'
              ? t('common.global')
              : t('settings.permissionRules.workspaceScopeTab')}
          </button>
        ))}
      </div>
      <PermissionRulesEditor
        rules={rules}
        onChange={edit}
        onImport={importRules}
        onExport={exportRules}
        scope={scope}
        workspaceExists={saved.workspace.exists}
        onCopyFromGlobal={() => edit([...rulesOf('global')], 'workspace')}
        onRemoveWorkspace={removeWorkspaceRules}
        workspaceActive={folder !== undefined}
        workspaceTrusted={status?.trusted ?? false}
        workspaceHasAllowRules={status?.hasAllowRules ?? false}
        onSetWorkspaceTrust={(trusted) =>
          permissionRules
            .setWorkspaceTrust(trusted, folder)
            .catch((error) => report(formatIpcError(error)))
            // Also after a failure: perhaps only an agent has not come back.
            .finally(reload)
        }
        loadError={saved[scope].loadError}
        actionError={rulesProblem?.scope === scope ? rulesProblem : null}
      />
    </SettingsRow>
  )
}
