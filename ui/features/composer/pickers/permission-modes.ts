import { DEFAULT_SETTINGS } from '../../../../shared/settings/app-settings'
import type { PermissionMode } from '../../../../shared/types/permissions'
import type { Translate } from '../../../i18n'

export const DEFAULT_PERMISSION_MODE = DEFAULT_SETTINGS.permissionMode

export const getPermissionModeDescription = (
  t: Translate,
  mode: PermissionMode,
  agent: string,
): string => t(`permissionMode.${mode}.description`, { agent })
