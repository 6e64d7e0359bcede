import { expect, test } from 'vitest'
import { parseModelsFile } from '../models-file'
import { type ModelsFormat, rewrite } from './rewrite'

const YAML = `# My models
version: 1.10

providers:
  # At work
  work:
    baseUrl: 'https://old.example' # behind the VPN
    apiKey: !pass show x
    headers: &team
      pin: 012345
      account: 12345678901234567890
      name: "caf\\u00e9"
      code: !!str 007
      note: >- # folded
        one
        two
      none:
    models:
      - id: a
        cost: 0.10
      # The large one
      - id: b
        maxTokens: 0x10
        input: [text, image]
  007:
    headers: *team
    models:
      m: {cost: 1e3}
`

const JSON_TEXT = `{
\t"providers": {
\t\t"work": {
\t\t\t"baseUrl": "https://old.example",
\t\t\t"account": 12345678901234567890,
\t\t\t"models": [
\t\t\t\t{ "id": "a", "name": "caf\\u00e9\\/" },
\t\t\t\t{
\t\t\t\t\t"id": "b",
\t\t\t\t\t"cost": 1.50
\t\t\t\t}
\t\t\t]
\t\t},
\t\t"7": {}
\t}
}
`

// biome-ignore lint/suspicious/noExplicitAny: whatever the file holds
type Edit = (providers: any) => void

function edited(text: string, format: ModelsFormat, edit: Edit): string {
  // As it comes back from the page, where nothing is the same object as something else.
  const config = JSON.parse(JSON.stringify(parseModelsFile(text, format)))
  edit(config.providers)
  const written = rewrite(text, format, config)
  expect(parseModelsFile(written, format)).toEqual(config)
  return written
}

const FILES: [string, ModelsFormat, string][] = [
  ['YAML', 'yaml', YAML],
  ['YAML from Windows', 'yaml', `\uFEFF${YAML.replaceAll('\n', '\r\n')}`],
  ['JSON', 'json', JSON_TEXT],
]

test.each(FILES)('in %s only what was edited changes', (_, format, text) => {
  expect(edited(text, format, () => {})).toBe(text)
  const renamed = edited(text, format, (providers) => {
    providers.office = { ...providers.work, baseUrl: 'https://new.example' }
    delete providers.work
    providers.office.models[1].id = 'c'
  })
  expect(renamed).toBe(
    text
      .replace(/work("?:)/, 'office$1')
      .replace('old.example', 'new.example')
      .replace(/(id"?: "?)b/, '$1c'),
  )
})

test.each([
  '%YAML 1.1\n---\nproviders:\n  a:\n    size: 1_000\n    quick: yes\n',
  `---
base: &base
    api: x
providers:
    a:
        <<: *base
        text: |
            one

              two
        words: one
            two
    # The end
`,
  'providers:\n  a:\n    models:\n    - id: m\n      input: [ text ]\n',
])('a file keeps its own manner: %j', (text) => {
  expect(edited(text, 'yaml', () => {})).toBe(text)
})

test('a model that moves up keeps its comment and its numbers', () => {
  const written = edited(YAML, 'yaml', ({ work }) => {
    work.models = [{ ...work.models[1], name: '12' }]
  })
  expect(written).toBe(
    YAML.replace(/ +- id: a\n.*\n/, '').replace('image]\n', 'image]\n        name: "12"\n'),
  )
})

test.each<[string, Edit]>([
  ['removed', (providers) => delete providers.work],
  ['changed', ({ work }) => Object.assign(work.headers, { pin: 1 })],
])('what another provider refers to stays with that one when it is %s', (_, edit) => {
  expect(edited(YAML, 'yaml', edit)).toMatch(/007:\n.*\n +pin: 012345\n.* 12345678901234567890\n/)
})

test.each(['', '# Nothing yet\n', '# Nothing yet\nproviders:\n', 'providers: {}'])(
  'a first provider is added to %j',
  (text) => {
    const written = edited(text, 'yaml', (providers) =>
      Object.assign(providers, { a: { api: 'x' } }),
    )
    expect(written).toContain('providers:\n  a:\n    api: x\n')
    expect(written.includes('# Nothing yet')).toBe(text.includes('#'))
  },
)
