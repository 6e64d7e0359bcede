import { expect, test } from 'vitest'
import { availableLanguages, t } from '../i18n'
import { buildPlanningPrompt } from './planning-prompt'
import { sessionPreview } from './session-preview'

test.each(availableLanguages(false))('a hand-over in %s is titled by its task', (lng) => {
  const values = { lng, task: 'Fix: the cart\n\nTask: test it', role: 'Scout', owner: 'scout' }
  for (const key of ['team.active.decomposePrompt', 'team.active.assignPrompt'] as const) {
    for (const prompt of [t(key, values), buildPlanningPrompt(t(key, values))]) {
      expect(sessionPreview(prompt)).toBe('Fix: the cart Task: test it')
    }
  }
})

test('the user’s own words about a team are no hand-over', () => {
  expect(sessionPreview('Why does team_task_chain fail?\n\nError: none')).toBe(
    'Why does team_task_chain fail? Error: none',
  )
})
