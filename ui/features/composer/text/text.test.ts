import { expect, test } from 'vitest'
import { detectMention } from './edit-field'
import { type Recall, recallNewer, recallOlder } from './recall'

const caretIn = (text: string) => {
  const start = text.indexOf('|')
  const end = text.lastIndexOf('|')
  const value = text.replaceAll('|', '')
  return { value, selectionStart: start, selectionEnd: start === end ? start : end - 1 }
}

test.each([
  ['@|', { start: 0, query: '' }],
  ['see @ma|i', { start: 4, query: 'ma' }],
  ['see\n@src/ma|', { start: 4, query: 'src/ma' }],
  ['mail a@b|', null],
  ['@a@b|', null],
  ['@ma |', null],
  ['@|ma|', null],
])('the mention in %j', (text, mention) => {
  expect(detectMention(caretIn(text))).toEqual(mention)
})

test('earlier prompts come back in order, then what was being written', () => {
  const history = ['a', 'b']
  const shown: (string | undefined)[] = []
  let recall: Recall | null = null
  for (const step of ['older', 'older', 'older', 'newer', 'newer'] as const) {
    recall =
      step === 'older' ? recallOlder(recall, history, 'draft') : recallNewer(recall!, history)
    shown.push(recall ? history[recall.index] : 'draft')
  }
  expect(shown).toEqual(['b', 'a', 'a', 'b', 'draft'])
})

test('no prompt is recalled that a shortened history no longer has', () => {
  const recall = { index: 5, draft: 'draft' }
  expect(recallOlder(recall, ['a', 'b'], '')).toEqual({ index: 1, draft: 'draft' })
  expect(recallOlder(null, [], 'text')).toBeNull()
  expect(recallNewer(recall, ['a', 'b'])).toBeNull()
})
