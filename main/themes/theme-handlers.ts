import { readFile, stat } from 'node:fs/promises'
import { BrowserWindow, dialog } from 'electron'
import { t } from '../../shared/i18n'
import type { ThemeFile } from '../../shared/types/themes'
import { messageOf } from '../../shared/values'
import { check, isOptionalString, isString } from '../base/arguments'
import { handle, handleWithEvent } from '../base/handle'
import { writeUserFile } from '../base/user-file'
import { fetchGalleryImage, fetchGalleryThemes } from './gallery'
import {
  deleteUserTheme,
  installThemeFromUrl,
  saveUserTheme,
  themeIdFromName,
} from './saved-themes'
import { formatTheme, MAX_THEME_FILE_BYTES, validateThemeFile } from './theme-file'
import { listUserThemes, THEME_FILE_EXT, themesDir } from './user-themes'
import { toWindowBackgroundColor } from './window-background'

const failed = (error: unknown) => ({ ok: false as const, error: messageOf(error) })

/** What the work answers with `ok`, or the text of its failure. */
async function attempt<Answer extends object>(work: () => Promise<Answer>) {
  try {
    return { ok: true as const, ...(await work()) }
  } catch (error) {
    return failed(error)
  }
}

const canceled = { ok: false as const, canceled: true as const }
const fileFilters = () => [{ name: t('dialogs.theme.fileFilterName'), extensions: ['json'] }]

async function exportTheme(data: ThemeFile) {
  const file = validateThemeFile(data)
  const choice = await dialog.showSaveDialog({
    title: t('dialogs.theme.exportTitle'),
    defaultPath: `${themeIdFromName(file.name)}${THEME_FILE_EXT}`,
    filters: fileFilters(),
  })
  if (choice.canceled || !choice.filePath) return canceled
  try {
    await writeUserFile(choice.filePath, formatTheme(file))
  } catch (error) {
    console.error('Failed to write exported theme file:', error)
    const path = choice.filePath
    throw new Error(messageOf(error) || t('errors.theme.exportWriteFailed', { path }))
  }
  return { ok: true as const }
}

async function importTheme() {
  const { filePaths } = await dialog.showOpenDialog({
    title: t('dialogs.theme.importTitle'),
    properties: ['openFile'],
    filters: fileFilters(),
  })
  const [path] = filePaths
  if (!path) return canceled
  if ((await stat(path)).size > MAX_THEME_FILE_BYTES) {
    throw new Error(t('errors.theme.fileTooLarge', { limit: MAX_THEME_FILE_BYTES }))
  }
  const data: unknown = JSON.parse(await readFile(path, 'utf8'))
  return { ok: true as const, theme: await saveUserTheme(themesDir(), data) }
}

export function registerThemeHandlers(): void {
  handle('themes:list', () => listUserThemes(themesDir()))
  handle('themes:save', async (file, existingId) => {
    check(isOptionalString(existingId), 'existingId must be a string')
    return { id: (await saveUserTheme(themesDir(), file, existingId)).id }
  })
  handle('themes:delete', (id) => {
    check(isString(id), 'id must be a string')
    return deleteUserTheme(themesDir(), id)
  })
  handle('themes:install-from-url', (url) => {
    check(isString(url), 'url must be a string')
    return attempt(async () => ({ theme: await installThemeFromUrl(themesDir(), url) }))
  })
  handle('themes:export', (file) => exportTheme(file).catch(failed))
  handle('themes:import', () => importTheme().catch(failed))
  handle('themes:gallery-list', () => attempt(async () => ({ themes: await fetchGalleryThemes() })))
  handle('themes:gallery-image', (url) =>
    attempt(() => {
      check(isString(url), 'url must be a string')
      return fetchGalleryImage(url)
    }),
  )
  handleWithEvent('themes:set-window-background', ({ sender }, value) => {
    const color = toWindowBackgroundColor(value)
    if (color) BrowserWindow.fromWebContents(sender)?.setBackgroundColor(color)
  })
}
