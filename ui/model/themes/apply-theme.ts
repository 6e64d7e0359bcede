import { useSyncExternalStore } from 'react'
import { resolveThemeVars } from '../../../shared/themes/theme-vars'
import type { ThemeFile } from '../../../shared/types/themes'
import {
  DARK_SCHEME_QUERY,
  registeredOrFallback,
  resolveThemeId,
  SYSTEM_THEME_ID,
  setSystemThemes,
  type ThemeSettings,
} from './registry'

let appliedVarKeys: string[] = []
let appliedThemeId: string | undefined
let previewActive = false
let watchingSystem = false
const appliedThemeListeners = new Set<() => void>()

function applyThemeVars(
  target: HTMLElement,
  vars: Record<string, string>,
  previousKeys: readonly string[],
): string[] {
  for (const key of previousKeys) if (!(key in vars)) target.style.removeProperty(key)
  for (const [key, value] of Object.entries(vars)) target.style.setProperty(key, value)
  return Object.keys(vars)
}

function paintTheme(file: ThemeFile): void {
  const root = document.documentElement
  appliedVarKeys = applyThemeVars(root, resolveThemeVars(file), appliedVarKeys)
  root.classList.toggle('light', file.kind === 'light')
  root.style.colorScheme = file.kind
}

/** Shows a theme that is being edited, until one is applied. */
export function previewTheme(file: ThemeFile): void {
  previewActive = true
  paintTheme(file)
}

function applyTheme(themeId: string): void {
  const { id, file } = registeredOrFallback(resolveThemeId(themeId))
  previewActive = false
  paintTheme(file)
  appliedThemeId = id
  for (const listener of [...appliedThemeListeners]) listener()
}

export function applyThemeSettings(settings: ThemeSettings): void {
  setSystemThemes(settings)
  applyTheme(settings.theme)
}

const getAppliedThemeId = () => appliedThemeId

export function subscribeAppliedTheme(listener: () => void): () => void {
  appliedThemeListeners.add(listener)
  return () => appliedThemeListeners.delete(listener)
}

export function useAppliedThemeId(): string | undefined {
  return useSyncExternalStore(subscribeAppliedTheme, getAppliedThemeId, getAppliedThemeId)
}

export function watchSystemTheme(getEffectiveThemeId: () => string): void {
  if (watchingSystem) return
  watchingSystem = true
  matchMedia(DARK_SCHEME_QUERY).addEventListener('change', () => {
    if (!previewActive && getEffectiveThemeId() === SYSTEM_THEME_ID) applyTheme(SYSTEM_THEME_ID)
  })
}

/** Keeps what shows behind the page, at a resize for example, in the colour of the theme. */
export function syncWindowBackground(): void {
  void window.vellDesktop.themes.setWindowBackground(
    getComputedStyle(document.body).backgroundColor,
  )
}
