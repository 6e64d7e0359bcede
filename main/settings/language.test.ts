import { expect, test } from 'vitest'
import { availableLanguages } from '../../shared/i18n'
import { normalizeLanguageSetting } from './language'

test.each([
  ['system', 'system'],
  ['uk', 'uk'],
  ['UK', 'zh-Hans'],
  ['en-XA', 'zh-Hans'],
  [undefined, 'zh-Hans'],
  [7, 'zh-Hans'],
])('a stored language of %j counts as %s', (stored, setting) => {
  expect(normalizeLanguageSetting(stored, availableLanguages(false))).toBe(setting)
})
