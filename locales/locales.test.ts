import { describe, expect, test } from 'vitest'
import { BUNDLED_LANGUAGES, LANGUAGE_RESOURCES, NAMESPACE, SOURCE_LANGUAGE } from '../shared/i18n'
import type { CatalogueTree } from '../shared/i18n/keys'
import { agentLocales } from './agent-locales'

const PLURAL_FORMS = ['one', 'few', 'many', 'other'] as const

function flatten(tree: CatalogueTree, path = ''): [string, string][] {
  return Object.entries(tree).flatMap(([name, value]) =>
    typeof value === 'string' ? [[path + name, value]] : flatten(value, `${path}${name}.`),
  )
}

const textsOf = (code: string) => new Map(flatten(LANGUAGE_RESOURCES[code]?.[NAMESPACE] ?? {}))
const english = textsOf(SOURCE_LANGUAGE)

const marks = (text: string) => [...new Set(text.match(/\{\{\w+\}\}|<\/?\w+>/g))].sort().join(' ')
const bare = (key: string) => key.replace(/_(one|few|many|other)$/, '')
const counting = new Set([...english.keys()].filter((key) => bare(key) !== key).map(bare))

/** The English keys, with the plural forms of the language. */
function keysFor(code: string): string[] {
  const { pluralCategories } = new Intl.PluralRules(code).resolvedOptions()
  const forms = PLURAL_FORMS.filter((form) => pluralCategories.includes(form))
  return [...new Set([...english.keys()].map(bare))].flatMap((key) =>
    counting.has(key) ? forms.map((form) => `${key}_${form}`) : key,
  )
}

/** Where 21 takes the same form as 1, that form needs the number, which the English one may lack. */
function sourceOf(key: string, code: string): string {
  const meansOnlyOne = key.endsWith('_one') && new Intl.PluralRules(code).select(21) !== 'one'
  return english.get(bare(key) === key || meansOnlyOne ? key : `${bare(key)}_other`) ?? ''
}

test('every English text is there, and every plural has both forms', () => {
  expect([...english].filter(([, text]) => text === '')).toEqual([])
  expect([...english.keys()].sort()).toEqual(keysFor(SOURCE_LANGUAGE).sort())
})

describe.each(BUNDLED_LANGUAGES.filter((code) => code !== SOURCE_LANGUAGE))('%s', (code) => {
  const texts = textsOf(code)

  test('has the English keys in their order, with plural forms of its own', () => {
    expect([...texts.keys()]).toEqual(keysFor(code))
  })

  test('keeps placeholders and tags', () => {
    const broken = [...texts].filter(
      ([key, text]) => text !== '' && marks(text) !== marks(sourceOf(key, code)),
    )
    expect(broken).toEqual([])
  })
})

test('the language of a first start leaves no text to English', () => {
  expect([...textsOf('zh-Hans')].filter(([, text]) => text === '')).toEqual([])
})

test('the agents get their texts in each language', () => {
  const files = agentLocales()
  expect(files.map(({ name }) => name)).toContain('zh-Hans.json')
  for (const { content } of files) {
    expect(JSON.parse(content)['permissions.prompt.command']).toContain('{{command}}')
  }
})
