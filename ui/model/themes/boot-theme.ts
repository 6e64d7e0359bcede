/*
 * Stores the few colours that the next start needs before the app itself can paint, once for a
 * light and once for a dark system. The paints are worked out from the settings alone, so nothing
 * has to be on screen.
 */
import { SYSTEM_THEME_ID } from '../../../shared/themes/builtin-themes'
import { resolveThemeVars } from '../../../shared/themes/theme-vars'
import type { ThemeKind } from '../../../shared/types/themes'
import { registeredOrFallback, resolveSystemThemeSlot, type ThemeSettings } from './registry'

/** Read again by `public/theme-boot.js` before the first frame of the next start. */
const BOOT_THEME_STORAGE_KEY = 'vell-desktop.boot-theme'

export interface BootPaint {
  app: string
  text: string
  kind: ThemeKind
}

function paintOf(themeId: string): BootPaint {
  const { file } = registeredOrFallback(themeId)
  const vars = resolveThemeVars(file)
  return { app: vars['--color-app']!, text: vars['--color-primary']!, kind: file.kind }
}

export function bootPaints(settings: ThemeSettings): Record<ThemeKind, BootPaint> {
  // A fixed theme ignores the system, so both entries hold the same paint: a dark theme also has
  // the kind "dark" under "light".
  const followsSystem = settings.theme === SYSTEM_THEME_ID
  const paint = (kind: ThemeKind, slot: string) =>
    paintOf(followsSystem ? resolveSystemThemeSlot(kind, slot) : settings.theme)
  return {
    light: paint('light', settings.systemLightTheme),
    dark: paint('dark', settings.systemDarkTheme),
  }
}

export function rememberBootTheme(settings: ThemeSettings): void {
  // localStorage can throw, for example when it is full or blocked, and that must not disturb
  // applying the settings.
  try {
    localStorage.setItem(BOOT_THEME_STORAGE_KEY, JSON.stringify(bootPaints(settings)))
  } catch {
    // The next start then shows the window's own background for a moment.
  }
}
