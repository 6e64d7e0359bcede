import { expect, test } from 'vitest'
import { availableLanguages } from '.'
import { resolveLanguage } from './resolve-language'

test.each([
  ['system', ['de-DE', 'ru-RU', 'en-US'], 'ru'],
  ['system', ['zh-TW', 'en-GB'], 'en'],
  ['system', ['zh-CN'], 'zh-Hans'],
  ['system', ['EN'], 'en'],
  ['system', ['fr-FR'], 'en'],
  ['system', [], 'en'],
  ['system', ['C', 'ru'], 'ru'],
  ['system', ['en-XA'], 'en'],
  ['tr', ['ru'], 'tr'],
  ['en-XA', ['uk-UA'], 'uk'],
])('%s with %j is shown in %s', (setting, system, language) => {
  expect(resolveLanguage(setting, system, availableLanguages(false))).toBe(language)
})

test('the pseudo-language answers to its own tag only', () => {
  const available = availableLanguages(true)
  expect(resolveLanguage('system', ['en-XA'], available)).toBe('en-XA')
  expect(resolveLanguage('system', ['en-US'], available)).toBe('en')
})
