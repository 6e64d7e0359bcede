import { readFile, stat } from 'node:fs/promises'
import { BrowserWindow } from 'electron'
import { t } from '../../shared/i18n'
import type { ThemeFile } from '../../shared/types/themes'
import { messageOf, parseJson } from '../../shared/values'
import { check, isOptionalString, isString } from '../base/arguments'
import { chooseExportPath, chooseFile, writeExport } from '../base/file-dialogs'
import { failure, handle, handleWithEvent } from '../base/handle'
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

/** What the work answers with `ok`, or the text of its failure. */
async function attempt<Answer extends object>(work: () => Promise<Answer>) {
  try {
    return { ok: true as const, ...(await work()) }
  } catch (error) {
    return failure(error)
  }
}

const canceled = { ok: false as const, canceled: true as const }
const themeFile = (purpose: 'importTitle' | 'exportTitle') => ({
  title: t(`dialogs.theme.${purpose}`),
  name: t('dialogs.theme.fileFilterName'),
})

async function exportTheme(data: ThemeFile) {
  const file = validateThemeFile(data)
  const name = `${themeIdFromName(file.name)}${THEME_FILE_EXT}`
  const path = await chooseExportPath(themeFile('exportTitle'), name)
  if (!path) return canceled
  await writeExport(path, formatTheme(file), 'theme').catch((error) => {
    throw new Error(messageOf(error) || t('errors.theme.exportWriteFailed', { path }))
  })
  return { ok: true as const }
}

async function importTheme() {
  const path = await chooseFile(themeFile('importTitle'))
  if (!path) return canceled
  if ((await stat(path)).size > MAX_THEME_FILE_BYTES) {
    throw new Error(t('errors.theme.fileTooLarge', { limit: MAX_THEME_FILE_BYTES }))
  }
  const data = parseJson(await readFile(path, 'utf8'))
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
  handle('themes:export', (file) => exportTheme(file).catch(failure))
  handle('themes:import', () => importTheme().catch(failure))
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
