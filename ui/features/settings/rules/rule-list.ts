import type { PermissionRule } from '../../../../shared/types/permissions'
import { t } from '../../../i18n'

export const emptyRule = (): PermissionRule => ({ action: 'allow', tool: '', match: '' })

/** The first thing that keeps the list from being saved. */
export function validateRuleList(rules: readonly PermissionRule[]): string | null {
  const index = rules.findIndex(({ tool }) => !tool.trim())
  return index < 0 ? null : t('permissionRules.toolRequiredError', { index: index + 1 })
}

/** As the rules are written: a blank pattern means any input. */
export const normalizedRules = (rules: readonly PermissionRule[]): PermissionRule[] =>
  rules.map(({ action, tool, match }) => ({
    action,
    tool: tool.trim(),
    ...(match?.trim() && { match: match.trim() }),
  }))
