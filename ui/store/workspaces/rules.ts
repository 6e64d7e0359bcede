import { t } from '../../i18n'
import type { GetStore } from '../store'

/** Once for each workspace that brings permission rules of its own. */
export async function warnAboutWorkspaceRules(get: GetStore): Promise<void> {
  const { permissionRules, settings } = window.vellDesktop
  try {
    const status = await permissionRules.workspaceStatus()
    const { workspacePath: path } = status
    if (!status.hasWorkspaceRules || status.acknowledged || !path) return

    if (status.hasAllowRules && !status.trusted) {
      const trusts = await get().requestConfirm({
        title: t('store.confirm.trustWorkspaceTitle'),
        message: t('store.confirm.trustWorkspaceMessage'),
        confirmLabel: t('permissionRules.trustWorkspaceButton'),
        cancelLabel: t('store.confirm.keepUntrustedLabel'),
        unasked: true,
      })
      // By now another workspace may be the active one.
      if (trusts) await permissionRules.setWorkspaceTrust(true, path)
    } else {
      await get().requestConfirm({
        title: t('store.confirm.workspaceRulesNoticeTitle'),
        message: t('store.confirm.workspaceRulesNoticeMessage'),
        confirmLabel: t('store.confirm.okLabel'),
        cancelLabel: t('common.dismiss'),
        unasked: true,
      })
    }
    const { permissionRulesAckWorkspaces: known } = await settings.getAll()
    if (!known.includes(path)) {
      await get().saveSettings({ permissionRulesAckWorkspaces: [...known, path] })
    }
  } catch {
    // The next start of the agent asks again.
  }
}
