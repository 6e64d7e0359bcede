import './pickers.css'
import type { PermissionMode } from '../../../../shared/types/permissions'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { selectAgentLabel } from '../../../store/labels'
import type { AppStore } from '../../../store/store'

function formerMode(state: AppStore): PermissionMode | undefined {
  const runtime = state.sessionRuntimes[state.activeSessionRuntimeId ?? '']
  if (runtime?.status !== 'running' || !state.settings) return undefined
  const { permissionMode } = runtime
  return permissionMode === state.settings.permissionMode ? undefined : permissionMode
}

async function restartNow(): Promise<void> {
  const { settings, setPermissionMode, requestComposerFocus } = useAppStore.getState()
  requestComposerFocus()
  // Choosing the same mode again restarts the agent, and asks first where that stops an answer.
  if (settings) await setPermissionMode(settings.permissionMode)
}

/** An agent at work gets a new mode only afterwards, while the menu names it at once. */
export function FormerModeNotice() {
  const { t } = useTranslation()
  const mode = useAppStore(formerMode)
  const agent = useAppStore(selectAgentLabel)
  if (!mode) return null
  return (
    <div role="status" className="notice warning small former-mode">
      <p>{t('composer.formerMode.notice', { agent, mode: t(`permissionMode.${mode}.label`) })}</p>
      {/* After a failure the notice stays, and is still true. */}
      <button type="button" onClick={() => restartNow().catch(() => {})}>
        {t('composer.formerMode.restart')}
      </button>
    </div>
  )
}
