import './pickers.css'
import type { PermissionMode } from '../../../../shared/types/permissions'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { selectAgentLabel } from '../../../store/labels'
import { whileShown } from '../../../store/shown/questions'
import type { AppStore } from '../../../store/store'

function formerMode(state: AppStore): PermissionMode | undefined {
  const runtime = state.sessionRuntimes[state.activeSessionRuntimeId ?? '']
  if (runtime?.status !== 'running' || !state.settings) return undefined
  const { permissionMode } = runtime
  return permissionMode === state.settings.permissionMode ? undefined : permissionMode
}

async function restartNow(): Promise<void> {
  const { confirmSessionChange, restartVell, requestComposerFocus } = useAppStore.getState()
  const isShown = whileShown(useAppStore.getState)
  requestComposerFocus()
  if (!(await confirmSessionChange('permissionMode'))) return
  // By now the agent may be done, and have got its mode.
  if (isShown() && formerMode(useAppStore.getState())) await restartVell()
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
      <button type="button" onClick={() => void restartNow()}>
        {t('composer.formerMode.restart')}
      </button>
    </div>
  )
}
