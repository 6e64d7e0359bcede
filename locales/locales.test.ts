import { expect, test } from 'vitest'
import { LANGUAGE_RESOURCES, NAMESPACE } from '../shared/i18n'
import type { CatalogueTree } from '../shared/i18n/keys'
import { agentLocales } from './agent-locales'

function flatten(tree: CatalogueTree, path = ''): [string, string][] {
  return Object.entries(tree).flatMap(([name, value]) =>
    typeof value === 'string' ? [[path + name, value]] : flatten(value, `${path}${name}.`),
  )
}

const textsOf = (code: string) => flatten(LANGUAGE_RESOURCES[code]?.[NAMESPACE] ?? {})
const english = new Map(textsOf('en'))

const marks = (text: string) => (text.match(/\{\{\w+\}\}|<\/?\w+>/g) ?? []).sort()
const bare = (key: string) => key.replace(/_(one|few|many|other)$/, '')

test('every English text is there, and every plural has both forms', () => {
  expect([...english].filter(([, text]) => text === '')).toEqual([])
  const plurals = [...english.keys()].filter((key) => bare(key) !== key)
  expect(plurals).toHaveLength(134)
  expect(new Set(plurals.map(bare)).size).toBe(67)
})

test.each(['ru', 'tr', 'uk', 'zh-Hans'])('the texts of %s keep placeholders and tags', (code) => {
  const broken = textsOf(code).filter(([key, text]) => {
    const source = english.get(key) ?? english.get(`${bare(key)}_other`)
    const known = new Set(source && marks(source))
    return source === undefined || (text !== '' && marks(text).some((mark) => !known.has(mark)))
  })
  expect(broken).toEqual([])
})

test('the agents get their texts in each language', () => {
  const files = agentLocales()
  expect(files.map(({ name }) => name)).toContain('zh-Hans.json')
  for (const { content } of files) {
    expect(JSON.parse(content)['permissions.prompt.command']).toContain('{{command}}')
  }
})
