/*
 * Paints a theme onto the root element, as style variables, a class and a colour scheme, and tells
 * subscribers which theme is shown. Settings, previews and changes of the system's scheme all end
 * in paintTheme, which updates the state kept in this module. While a preview is active, settings
 * and system changes are taken in but not painted; ending the preview applies the settings it is
 * given.
 */
import { useSyncExternalStore } from 'react'
import { SYSTEM_THEME_ID } from '../../../shared/themes/builtin-themes'
import { resolveThemeVars } from '../../../shared/themes/theme-vars'
import type { ThemeFile } from '../../../shared/types/themes'
import { ownColorVars } from './own-colors'
import {
  DARK_SCHEME_QUERY,
  registeredOrFallback,
  resolveThemeId,
  setSystemThemes,
  type ThemeSettings,
} from './registry'

/**
 * What the last paint set, so that the next can remove what its theme doesn't have.
 */
let appliedVarKeys: string[] = []
let shownTheme: ThemeFile | undefined
let previewActive = false
let watchingSystem = false
const shownThemeListeners = new Set<() => void>()

function applyThemeVars(
  target: HTMLElement,
  vars: Record<string, string>,
  previousKeys: readonly string[],
): string[] {
  // A variable left over from the theme before would go on overriding the stylesheet.
  for (const key of previousKeys) if (!(key in vars)) target.style.removeProperty(key)
  for (const [key, value] of Object.entries(vars)) target.style.setProperty(key, value)
  return Object.keys(vars)
}

function paintTheme(file: ThemeFile): void {
  const root = document.documentElement
  // The file's own colours are spread last and win over resolved ones of the same name.
  const vars = { ...resolveThemeVars(file), ...ownColorVars(file) }
  appliedVarKeys = applyThemeVars(root, vars, appliedVarKeys)
  root.classList.toggle('light', file.kind === 'light')
  root.style.colorScheme = file.kind
  // Set before the listeners run, because useSyncExternalStore reads it as soon as it is told. The
  // loop uses a copy, as a listener may subscribe or unsubscribe others.
  shownTheme = file
  for (const listener of [...shownThemeListeners]) listener()
}

/** Shows a theme that is being edited, whatever is applied until the preview ends. */
export function previewTheme(file: ThemeFile): void {
  previewActive = true
  paintTheme(file)
}

export function endThemePreview(settings: ThemeSettings): void {
  // Has to come first, or applyTheme would skip the paint and leave the preview on screen.
  previewActive = false
  applyThemeSettings(settings)
}

function applyTheme(themeId: string): void {
  if (!previewActive) paintTheme(registeredOrFallback(resolveThemeId(themeId)).file)
}

export function applyThemeSettings(settings: ThemeSettings): void {
  // Goes before applyTheme, which resolves the id through the registry.
  setSystemThemes(settings)
  applyTheme(settings.theme)
}

const getShownTheme = () => shownTheme

export function subscribeAppliedTheme(listener: () => void): () => void {
  shownThemeListeners.add(listener)
  return () => shownThemeListeners.delete(listener)
}

/** For what can't follow the style variables by itself. An edited theme is another one. */
export const useShownTheme = (): ThemeFile | undefined =>
  useSyncExternalStore(subscribeAppliedTheme, getShownTheme)

export function watchSystemTheme(getEffectiveThemeId: () => string): void {
  // One listener serves the whole page, so only the first caller's getter is used; it is asked
  // anew at each change.
  if (watchingSystem) return
  watchingSystem = true
  matchMedia(DARK_SCHEME_QUERY).addEventListener('change', () => {
    if (getEffectiveThemeId() === SYSTEM_THEME_ID) applyTheme(SYSTEM_THEME_ID)
  })
}

/** Keeps what shows behind the page, at a resize for example, in the colour of the theme. */
export function syncWindowBackground(): void {
  void window.vellDesktop.themes.setWindowBackground(
    getComputedStyle(document.body).backgroundColor,
  )
}
