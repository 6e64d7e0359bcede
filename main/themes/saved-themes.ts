import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { t } from '../../shared/i18n'
import { inTurn } from '../../shared/in-turn'
import type { ThemeEntry, ThemeFile } from '../../shared/types/themes'
import { writeStoreFile } from '../base/store-file'
import { guardedFetch, readCappedText, requireSuccess } from './guarded-fetch'
import { formatTheme, MAX_THEME_FILE_BYTES, validateThemeFile } from './theme-file'
import { isBuiltinId, listUserThemes, THEME_FILE_EXT } from './user-themes'

const VALID_THEME_ID = /^[a-z\d-]+$/
/** What Windows keeps for its devices. */
const RESERVED_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])$/
const SUFFIX_START = 2

const themeIdentity = ({ name, kind }: ThemeFile): string => `${name.trim()} ${kind}`

export const themeIdFromName = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-|-$/g, '') || 'theme'

function nextAvailableId(base: string, isBlocked: (id: string) => boolean): string {
  let id = base
  for (let suffix = SUFFIX_START; RESERVED_NAME.test(id) || isBlocked(id); suffix++) {
    id = `${base}-${suffix}`
  }
  return id
}

function requireValidId(id: string): void {
  if (!VALID_THEME_ID.test(id)) throw new Error(`invalid theme id: ${id}`)
}

/**
 * Every file in the folder keeps its name to itself, readable or not and in whatever case. Only
 * the theme being edited gives way, or one of the same name and kind.
 */
async function chooseId(folder: string, file: ThemeFile, existingId?: string): Promise<string> {
  await mkdir(folder, { recursive: true })
  const taken = new Set((await readdir(folder)).map((name) => name.toLowerCase()))
  const { themes } = await listUserThemes(folder)
  const replaced =
    existingId === undefined
      ? themes.filter((theme) => themeIdentity(theme.file) === themeIdentity(file))
      : [{ id: existingId }]
  const givesWay = (id: string) => replaced.some((theme) => theme.id === id)
  return nextAvailableId(
    themeIdFromName(file.name),
    (id) => isBuiltinId(id) || (taken.has(`${id}${THEME_FILE_EXT}`) && !givesWay(id)),
  )
}

/** Each save looks at the folder before it writes, so they follow one another. */
const changeInTurn = inTurn()

export function saveUserTheme(
  folder: string,
  data: unknown,
  existingId?: string,
): Promise<ThemeEntry> {
  return changeInTurn(async () => {
    const file = validateThemeFile(data)
    if (existingId !== undefined) {
      requireValidId(existingId)
      if (isBuiltinId(existingId)) {
        throw new Error(`cannot overwrite built-in theme id: ${existingId}`)
      }
    }
    const id = await chooseId(folder, file, existingId)
    await writeStoreFile(join(folder, `${id}${THEME_FILE_EXT}`), formatTheme(file))
    return { id, file }
  })
}

export async function deleteUserTheme(folder: string, id: string): Promise<void> {
  requireValidId(id)
  return changeInTurn(() => rm(join(folder, `${id}${THEME_FILE_EXT}`)))
}

export async function installThemeFromUrl(folder: string, url: string): Promise<ThemeEntry> {
  const response = await guardedFetch(url)
  requireSuccess(response, (status) => t('errors.theme.downloadFailed', { status }))
  return saveUserTheme(folder, JSON.parse(await readCappedText(response, MAX_THEME_FILE_BYTES)))
}
