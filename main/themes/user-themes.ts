import { mkdir, readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { tEnglish } from '../../shared/i18n'
import { BUILTIN_THEME_IDS, SYSTEM_THEME_ID } from '../../shared/themes/builtin-themes'
import type { ThemeEntry, ThemeList } from '../../shared/types/themes'
import { messageOf, parseJson } from '../../shared/values'
import { getGuiDataPath } from '../base/data-dir'
import { validateThemeFile } from './theme-file'

const THEMES_DIR_NAME = 'themes'
export const THEME_FILE_EXT = '.json'

export const themesDir = (): string => getGuiDataPath(THEMES_DIR_NAME)

export const isBuiltinId = (id: string): boolean =>
  id === SYSTEM_THEME_ID || BUILTIN_THEME_IDS.some((builtin) => builtin === id)

async function readTheme(folder: string, fileName: string): Promise<ThemeEntry> {
  const id = basename(fileName, THEME_FILE_EXT)
  const data = parseJson(await readFile(join(folder, fileName), 'utf8'))
  const file = validateThemeFile(data, tEnglish)
  if (isBuiltinId(id)) {
    throw new Error(`id '${id}' collides with a built-in theme and was ignored`)
  }
  return { id, file }
}

/** What can't be read is left out and named in the warnings, which are for the log. */
export async function listUserThemes(folder: string): Promise<ThemeList> {
  let fileNames: string[]
  try {
    await mkdir(folder, { recursive: true })
    fileNames = (await readdir(folder)).filter((name) => name.endsWith(THEME_FILE_EXT)).sort()
  } catch (error) {
    return { themes: [], warnings: [`${folder}: ${messageOf(error)}`] }
  }
  const read = await Promise.allSettled(fileNames.map((name) => readTheme(folder, name)))
  return {
    themes: read.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : [])),
    warnings: read.flatMap((result, index) =>
      result.status === 'rejected' ? [`${fileNames[index]}: ${messageOf(result.reason)}`] : [],
    ),
  }
}
