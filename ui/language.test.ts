import { afterEach, expect, test } from 'vitest'
import { BUNDLED_LANGUAGES, i18n, t } from '../shared/i18n'
import { bootLanguageFrom, languageOptionLabel, languagePickerOptions } from './language'

afterEach(() => i18n.changeLanguage('en'))

test.each([
  ['ru', 'ru'],
  ['en-XA', 'en-XA'],
  ['de', 'zh-Hans'],
  [null, 'zh-Hans'],
])('a remembered %j starts the page in %s', (stored, code) => {
  expect(bootLanguageFrom(stored)).toBe(code)
})

test('the picker names each language in itself and in the language of the interface', () => {
  expect(languageOptionLabel('en')).toBe('English')
  expect(languageOptionLabel('ru')).toBe('Русский (Russian)')
  const [first, ...rest] = languagePickerOptions({
    systemLanguages: ['ru-RU'],
    pseudoLanguageEnabled: false,
  })
  expect(first).toEqual({ value: 'system', label: 'System default (Русский)' })
  expect(rest).toHaveLength(5)
})

test.each(BUNDLED_LANGUAGES)('%s is named once in itself', async (code) => {
  await i18n.changeLanguage(code)
  expect(languageOptionLabel(code)).toBe(t('language.nativeName'))
})

test('frames of texts keep what is filled in', () => {
  i18n.changeLanguage('en-XA')
  const label = t('settings.language.label')
  const english = t('settings.language.label', { lng: 'en' })
  expect(t('settings.language.labelWithEnglish', { label, english })).toBe(
    '[[Ļáñĝûáĝé ~~~] (Language) ~~~~~~~~~]',
  )
})
