import type { ShortcutAction } from '../../shared/types/settings'
import { useTranslation } from '../i18n'
import { formatShortcut } from '../shortcuts'
import { useAppStore } from '../store'
import { activeShortcuts } from './app-shortcuts'

/** A button's title with the keys that do the same. */
export function useTitleWithShortcut(name: string, action: ShortcutAction): string {
  const { t } = useTranslation()
  const binding = useAppStore((state) => activeShortcuts(state)[action])
  if (!binding) return name
  return t('settings.shortcuts.actionWithShortcut', {
    action: name,
    shortcut: formatShortcut(binding, window.vellDesktop.system.platform),
  })
}
