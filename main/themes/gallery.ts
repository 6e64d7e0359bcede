/*
 * Fetches the gallery's list of themes and their screenshots, each up to a size limit. No entry of
 * the index is passed on as it came: it is either dropped or rebuilt from the fields that hold up,
 * with URLs put together from the gallery's own base. A screenshot is fetched only from a URL of
 * the form that those entries get, and comes back as a data URI.
 */
import { t } from '../../shared/i18n'
import type { GalleryTheme, ThemeFile } from '../../shared/types/themes'
import { isRecord } from '../../shared/values'
import { isString } from '../base/arguments'
import { guardedFetch, readCappedBytes, readCappedText, requireSuccess } from './guarded-fetch'
import {
  MAX_THEME_AUTHOR_LENGTH,
  MAX_THEME_DESCRIPTION_LENGTH,
  MAX_THEME_NAME_LENGTH,
  validateThemeFile,
} from './theme-file'

const GALLERY_BASE = 'https://themes.vell-corvane.example'
const GALLERY_INDEX_URL = `${GALLERY_BASE}/index.json`
/**
 * Lets themes/plain.json and themes/plain/theme.json pass, but not themes/a/b.json. The name part
 * takes no dots or slashes, so a path can't climb out of its folder.
 */
const GALLERY_FILE_PATH = /^themes\/[a-z\d-]+(?:\/theme)?\.json$/
const GALLERY_SCREENSHOT_PATH = /^themes\/[a-z\d-]+\/screenshot\.(?:png|jpe?g|webp)$/
const GALLERY_IMAGE_CONTENT_TYPES = ['image/png', 'image/jpeg', 'image/webp']
const MAX_GALLERY_INDEX_BYTES = 1024 * 1024
const MAX_GALLERY_IMAGE_BYTES = 2 * 1024 * 1024

/**
 * A broken theme costs the entry only its embedded copy; the entry itself stays, with its URL.
 */
function embeddedTheme(data: unknown): ThemeFile | undefined {
  if (data === undefined) return undefined
  try {
    return validateThemeFile(data)
  } catch {
    return undefined
  }
}

function shortText(value: unknown, maxLength: number): string | undefined {
  // Text that is too long is left out rather than cut, and blank text counts as missing.
  const text = isString(value) ? value.trim() : ''
  return text && text.length <= maxLength ? text : undefined
}

/** Nothing for an entry without a name that a theme may have, a kind or an allowed path. */
function toGalleryTheme(entry: unknown): GalleryTheme[] {
  if (!isRecord(entry)) return []
  const { kind, file, screenshot } = entry
  const name = shortText(entry.name, MAX_THEME_NAME_LENGTH)
  if (!name || (kind !== 'dark' && kind !== 'light')) return []
  if (!isString(file) || !GALLERY_FILE_PATH.test(file)) return []
  const theme = embeddedTheme(entry.theme)
  // What the validated theme says of itself goes before the entry's own fields.
  const author = theme?.author ?? shortText(entry.author, MAX_THEME_AUTHOR_LENGTH)
  const description =
    theme?.description ?? shortText(entry.description, MAX_THEME_DESCRIPTION_LENGTH)
  const hasScreenshot = isString(screenshot) && GALLERY_SCREENSHOT_PATH.test(screenshot)
  return [
    {
      name,
      kind,
      url: `${GALLERY_BASE}/${file}`,
      ...(theme && { theme }),
      ...(author && { author }),
      ...(description && { description }),
      ...(hasScreenshot && { screenshotUrl: `${GALLERY_BASE}/${screenshot}` }),
    },
  ]
}

export async function fetchGalleryThemes(): Promise<GalleryTheme[]> {
  const response = await guardedFetch(GALLERY_INDEX_URL)
  requireSuccess(response, (status) => t('errors.theme.galleryIndexDownloadFailed', { status }))
  const index: unknown = JSON.parse(await readCappedText(response, MAX_GALLERY_INDEX_BYTES))
  if (!Array.isArray(index)) throw new Error(t('errors.theme.galleryIndexNotArray'))
  // Each entry gives a list of one or none, so a bad one disappears without failing the others.
  return index.flatMap(toGalleryTheme)
}

export async function fetchGalleryImage(url: string): Promise<{ dataUri: string }> {
  const prefix = `${GALLERY_BASE}/`
  // The prefix ends in a slash, so a longer host name that merely begins like the gallery's
  // doesn't match.
  if (!url.startsWith(prefix) || !GALLERY_SCREENSHOT_PATH.test(url.slice(prefix.length))) {
    throw new Error(t('errors.theme.screenshotPathNotAllowed'))
  }
  const response = await guardedFetch(url)
  requireSuccess(response, (status) => t('errors.theme.screenshotDownloadFailed', { status }))
  // A header of image/PNG; charset=binary becomes image/png here.
  const contentType = response.headers['content-type']?.split(';')[0]?.trim().toLowerCase()
  if (!contentType || !GALLERY_IMAGE_CONTENT_TYPES.includes(contentType)) {
    // The body won't be read, so the connection is dropped. An error event without a listener
    // would be thrown, hence the empty one.
    response.on('error', () => {}).destroy()
    throw new Error(
      contentType
        ? t('errors.theme.screenshotTypeNotAllowed', { contentType })
        : t('errors.theme.screenshotTypeMissing'),
    )
  }
  const bytes = await readCappedBytes(response, MAX_GALLERY_IMAGE_BYTES)
  // By now the type is one of the three allowed, so nothing else from the header gets into the
  // URI.
  return { dataUri: `data:${contentType};base64,${bytes.toString('base64')}` }
}
