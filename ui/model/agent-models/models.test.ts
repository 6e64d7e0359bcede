import { expect, test } from 'vitest'
import type { ModelsConfig } from '../../../shared/types/extensions'
import { modelDisplayName } from './model-names'
import { sortModelsByRecency } from './model-recency'
import {
  configToRows,
  hiddenModelsProblems,
  rowsToConfig,
  validateModelsConfig,
  withImageInput,
} from './models-config'
import { stepThinkingLevel, thinkingLevels } from './thinking-levels'

test.each([
  [['low', 'medium', 'high'], 'off low medium high'],
  [['low', 'off', '', 3], 'off low'],
  [[], 'off minimal low medium high xhigh max'],
  [undefined, 'off minimal low medium high xhigh max'],
])('a model with the efforts %j offers %s', (efforts, expected) => {
  expect(thinkingLevels({ thinking: { efforts } }).join(' ')).toBe(expected)
})

test.each([
  ['low', 1, 'medium'],
  ['medium', 1, 'medium'],
  ['off', -1, 'off'],
  ['max', 1, 'off'],
  ['max', -1, 'off'],
])('from %s, %i leads to %s', (current, step, expected) => {
  expect(stepThinkingLevel(['off', 'low', 'medium'], current, step)).toBe(expected)
})

test('the models chosen last come first, the others as the agent lists them', () => {
  const models = ['a', 'b', 'c', 'd'].map((id) => ({ provider: 'p', id }))
  const sorted = sortModelsByRecency(models, { 'p/c': 1, 'p/d': 2, 'other/a': 9 })
  expect(sorted.map(({ id }) => id).join('')).toBe('dcab')
})

test('every problem of an edited models file is named', () => {
  const models = [
    { id: ' ', maxTokens: null },
    { id: 'a' },
    { id: ' a ', contextWindow: '9' },
  ] as never
  expect(validateModelsConfig({ providers: { '': {}, p: { models } } })).toEqual([
    'Provider key must not be empty',
    'Provider "p": a model is missing an id',
    'Provider "p": duplicate model id "a"',
    'Provider "p", model "a": contextWindow must be a finite number',
  ])
})

test('what the editor does not show survives a save, and goes to nobody else', () => {
  const basis: ModelsConfig = {
    version: 2,
    providers: {
      kept: { headers: { x: '1' }, apiKey: 'k', baseUrl: 'u', models: [{ id: 'm', cost: 1 }] },
      dropped: { headers: { secret: '2' }, apiKey: 'other' },
    },
  }
  const [kept] = configToRows(basis)
  const cloud = { baseUrl: 'https://ollama.com/v1/', api: 'openai-completions', apiKey: '' }
  const reasoning = [{ id: 'r', reasoning: true }]
  const rows = [
    // Renamed to the name of one that is gone, with its own key taken out.
    { ...kept!, key: ' dropped ', apiKey: '' },
    { id: 'new', key: 'cloud', ...cloud, models: reasoning },
  ]
  expect(rowsToConfig(basis, rows)).toEqual({
    version: 2,
    providers: {
      dropped: { headers: { x: '1' }, baseUrl: 'u', models: [{ id: 'm', cost: 1 }] },
      cloud: {
        baseUrl: cloud.baseUrl,
        api: cloud.api,
        compat: { supportsReasoningEffort: true },
        models: reasoning,
      },
    },
  })
})

test.each([
  [undefined, true, ['text', 'image']],
  [['image'], false, ['text']],
  [['text', 'image'], true, ['text', 'image']],
])('input %j with images %s is %j', (input, enabled, kinds) => {
  expect(withImageInput(input, enabled)).toEqual(kinds)
})

test('a models file written by hand is read past whatever is wrong in it', () => {
  const providers = {
    none: null,
    empty: { models: null },
    odd: { models: [null, { id: 'm', name: 5 }, { id: 7 }] },
    good: { models: [{ id: 'm', name: 'Mine' }] },
  } as never
  expect(modelDisplayName('m', { providers })).toBe('Mine')
  expect(validateModelsConfig({ providers })).toHaveLength(2)
  expect(configToRows({ providers }).map((row) => row.models.map(({ id }) => id))).toEqual([
    [],
    [],
    ['', 'm', ''],
    ['m'],
  ])
})

test('what the editor can not show of a provider is saved as it was', () => {
  const providers = { map: { apiKey: '', models: { m: {} } }, bare: { apiKey: 7 }, off: null }
  const basis = { providers } as unknown as ModelsConfig
  const rows = configToRows(basis)
  expect(rowsToConfig(basis, rows)).toEqual(basis)
  expect(hiddenModelsProblems(basis, rows)).toEqual([])
  const filled = rows.map((row) => ({ ...row, models: [{ id: 'new' }] }))
  expect(hiddenModelsProblems(basis, filled)).toEqual([expect.stringContaining('"map"')])
})
