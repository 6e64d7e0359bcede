import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { buildPlanningPrompt } from '../../../shared/prompts/planning-prompt'
import { useAppStore } from '../../store'
import { Timeline } from './timeline'

test('a fork point reads as the user wrote it', () => {
  const forkMessages = [{ entryId: 'e1', text: buildPlanningPrompt('tidy up') }]
  Object.assign(useAppStore.getInitialState(), { forkMessages })
  const text = renderToStaticMarkup(<Timeline />).replace(/<[^>]*>/g, '|')
  expect(text).toContain('|tidy up|')
})
