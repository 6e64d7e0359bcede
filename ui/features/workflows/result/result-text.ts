/*
 * Turns parsed result data into the short texts around it: labels for keys, a summary of a value's
 * size or type, and a title for a list item with the fields left to show below it.
 */
import { isRecord } from '../../../../shared/values'
import type { Translate } from '../../../i18n'

const MAX_CHIP_LENGTH = 140
/** What names a record in a list, in this order. */
const resultIdentityKeys = ['title', 'name', 'label', 'id', 'key', 'slug']

export type ResultRecord = Record<string, unknown>

/** "totalCost" and "total_cost" as words. */
export function resultLabel(key: string): string {
  // A space goes in where a lower-case letter or digit meets a capital: "totalCost" gives "Total
  // Cost", "total_cost" gives "Total cost".
  const words = key
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .replace(/[_-]+/g, ' ')
    .trim()
  // A key of nothing but separators, such as "__", leaves no words and is shown as it is.
  return words ? words.charAt(0).toUpperCase() + words.slice(1) : key
}

/** Too long for a chip, or written as Markdown. */
export const isLongResultText = (text: string): boolean =>
  text.length > MAX_CHIP_LENGTH || /[\r\n]|^#{1,6}\s|[*_`]{2}/.test(text)

export function resultShape(value: unknown, t: Translate): string {
  if (Array.isArray(value)) return t('workflows.result.itemCount', { count: value.length })
  if (isRecord(value)) return t('workflows.result.fieldCount', { count: Object.keys(value).length })
  if (typeof value === 'string')
    return t('workflows.result.characterCount', { count: value.length })
  return value === null ? t('workflows.result.emptyShape') : typeof value
}

export function resultItemTitle(item: ResultRecord, index: number, t: Translate): string {
  // The order of the keys decides, not that of the record: { id: 'a1', name: 'Build' } is titled
  // "Build".
  const title = resultIdentityKeys
    .map((key) => item[key])
    .find((value): value is string => typeof value === 'string' && value.trim() !== '')
  return title ?? t('workflows.result.itemTitle', { index: index + 1 })
}

export const resultItemFields = (item: ResultRecord): [string, unknown][] =>
  Object.entries(item).filter(([key]) => !resultIdentityKeys.includes(key.toLowerCase()))
