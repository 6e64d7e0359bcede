import { expect, test } from 'vitest'
import type { ModelsConfig } from '../../../shared/types/extensions'
import { modelDisplayName } from './model-names'
import { sortModelsByRecency } from './model-recency'
import { mergeModelsConfig, validateModelsConfig } from './models-config'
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

test('what the editor does not show survives a save', () => {
  const stored: ModelsConfig = {
    version: 2,
    providers: {
      kept: { headers: { x: '1' }, models: [{ id: 'm', contextWindow: 5, cost: 1 }] },
      dropped: {},
    },
  }
  const cloud = { baseUrl: 'https://ollama.com/v1/', api: 'openai-completions' }
  const reasoning = [{ id: 'r', reasoning: true }]
  const edited = {
    kept: { apiKey: '$KEY', models: [{ id: 'm' }] },
    cloud: { ...cloud, models: reasoning },
  }
  expect(mergeModelsConfig(stored, { providers: edited })).toEqual({
    version: 2,
    providers: {
      kept: { headers: { x: '1' }, apiKey: '$KEY', models: [{ id: 'm', cost: 1 }] },
      cloud: { ...cloud, compat: { supportsReasoningEffort: true }, models: reasoning },
    },
  })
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
  const edited = { providers: { odd: { models: [{ id: 'm' }] } } }
  expect(mergeModelsConfig({ providers }, edited).providers.odd?.models).toEqual([
    { id: 'm', name: 5 },
  ])
})
