import { afterEach, expect, test } from 'vitest'
import { availableLanguages, i18n, t, tEnglish } from '.'
import { pseudoLocalize } from './pseudo'

afterEach(() => i18n.changeLanguage('en'))

test('values enter a text unchanged', () => {
  const name = '<b>$&{{path}} $t(common.save)'
  expect(t('editorGuard.discardFile', { fileName: name })).toContain(name)
})

test('the number chooses the plural form', () => {
  expect([0, 1, 2].map((count) => t('diff.fileCount', { count }))).toEqual([
    '0 files',
    '1 file',
    '2 files',
  ])
})

test.each(['ru', 'en-XA'])('a change to %s holds at once and tells its listeners', (language) => {
  const seen: string[] = []
  i18n.on('languageChanged', () => seen.push(i18n.language))
  i18n.changeLanguage(language)
  expect(seen).toEqual([language])
  expect(tEnglish('common.save')).toBe('Save')
})

test('an empty or missing translation shows the English text with English plurals', () => {
  i18n.addResource('uk', 'translation', 'common.save', '')
  i18n.changeLanguage('uk')
  expect(t('common.save')).toBe('Save')
  expect(t('editorGuard.discard')).not.toBe('')
  i18n.changeLanguage('en-XA')
  expect(t('common.save')).toBe('[Šáṽé ~~]')
  expect(t('diff.fileCount', { count: 1 })).toBe('[1 ƒîļé ~~~~~]')
  expect(t('common.save', { lng: 'en' })).toBe('Save')
})

test.each([
  ['English', '[Éñĝļîšĥ ~~~]'],
  ['Close {{name}}', '[Çļöšé {{name}} ~~~~~]'],
  [
    'Run <cmd>/workflows run …</cmd> in chat.',
    '[Ŕûñ <cmd>/ŵöŕķƒļöŵš ŕûñ …</cmd> îñ çĥáţ. ~~~~~~~~~~~~~~]',
  ],
  ['a < b', '[á < ƀ ~~]'],
  ['{{a}b}}', '[{{á}ƀ}} ~~~]'],
  ['', ''],
])('pseudo form of %j', (text, pseudo) => expect(pseudoLocalize(text)).toBe(pseudo))

test('the pseudo-language is offered on request only', () => {
  expect(availableLanguages(false)).toEqual(['en', 'ru', 'tr', 'uk', 'zh-Hans'])
  expect(availableLanguages(true).at(-1)).toBe('en-XA')
})
