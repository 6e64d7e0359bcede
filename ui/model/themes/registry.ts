import { useSyncExternalStore } from 'react'
import { t } from '../../../shared/i18n'
import {
  BUILTIN_THEME_IDS,
  BUILTIN_THEMES,
  SYSTEM_THEME_ID,
} from '../../../shared/themes/builtin-themes'
import type { ThemeEntry, ThemeFile, ThemeKind } from '../../../shared/types/themes'

export const FALLBACK_THEME_ID = 'dark'
const SYSTEM_THEME_DEFAULTS: Record<ThemeKind, string> = { light: 'light', dark: 'dark' }
export const DARK_SCHEME_QUERY = '(prefers-color-scheme: dark)'

/** The theme settings, as saved or as the settings screen drafts them. */
export interface ThemeSettings {
  theme: string
  systemLightTheme: string
  systemDarkTheme: string
}

const registry = new Map<string, ThemeFile>(BUILTIN_THEMES.map(({ id, file }) => [id, file]))
let systemThemes = SYSTEM_THEME_DEFAULTS

export const isBuiltinThemeId = (id: string): boolean =>
  BUILTIN_THEME_IDS.some((known) => known === id)

export function themeDisplayName(id: string, fileName: string): string {
  const builtin = BUILTIN_THEME_IDS.find((known) => known === id)
  return builtin ? t(`themes.builtin.${builtin}`) : fileName
}

let registered = listThemes()
const listeners = new Set<() => void>()

function listThemes(): ThemeEntry[] {
  return [...registry].map(([id, file]) => ({ id, file }))
}

export function registerThemes(entries: readonly ThemeEntry[]): void {
  for (const { id, file } of entries) registry.set(id, file)
  registered = listThemes()
  for (const listener of [...listeners]) listener()
}

export function setUserThemes(entries: readonly ThemeEntry[]): void {
  for (const id of [...registry.keys()]) if (!isBuiltinThemeId(id)) registry.delete(id)
  registerThemes(entries)
}

export const registeredTheme = (id: string): ThemeFile | undefined => registry.get(id)

/** The built-in themes, then the user's own, in the order in which they came. */
export const getRegisteredThemes = (): ThemeEntry[] => registered

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export const useRegisteredThemes = (): ThemeEntry[] =>
  useSyncExternalStore(subscribe, getRegisteredThemes)

export function setSystemThemes({ systemLightTheme, systemDarkTheme }: ThemeSettings): void {
  systemThemes = { light: systemLightTheme, dark: systemDarkTheme }
}

/** A slot never shows a theme of the other kind. */
export function resolveSystemThemeSlot(kind: ThemeKind, themeId: string): string {
  return registry.get(themeId)?.kind === kind ? themeId : SYSTEM_THEME_DEFAULTS[kind]
}

export function resolveThemeId(themeId: string): string {
  if (themeId !== SYSTEM_THEME_ID) return themeId
  const kind = matchMedia(DARK_SCHEME_QUERY).matches ? 'dark' : 'light'
  return resolveSystemThemeSlot(kind, systemThemes[kind])
}

export function registeredOrFallback(themeId: string): ThemeEntry {
  const file = registry.get(themeId)
  if (file) return { id: themeId, file }
  return { id: FALLBACK_THEME_ID, file: registry.get(FALLBACK_THEME_ID)! }
}
