import { expect, test } from 'vitest'
import { mergeEdits } from './merge-edits'

const base = { name: 'a', updatedAt: '1', tools: ['read'], ui: { shown: false } }

test.each([
  ['left alone, a field follows', {}, { name: 'b', ui: { shown: true } }, {}, []],
  ['edited here, it stays', { name: 'x' }, { tools: [] }, { name: 'x' }, []],
  ['edited alike, it is no conflict', { name: 'b' }, { name: 'b' }, {}, []],
  [
    'edited here and there, each in its own way, it stays and is named',
    { name: 'x', ui: { shown: true } },
    { name: 'b', updatedAt: '2' },
    { name: 'x', ui: { shown: true } },
    ['name'],
  ],
])('%s', (_, mine, theirs, kept, conflicts) => {
  const stored = { ...base, ...theirs }
  const merged = mergeEdits(base, { ...base, ...mine }, stored)
  expect(merged.draft).toEqual({ ...stored, ...kept })
  expect(merged.conflicts).toEqual(conflicts)
  // Joined again with the same, it still knows of the conflict.
  expect(mergeEdits(merged.base, merged.draft, stored).conflicts).toEqual(conflicts)
})

test('what was never stored counts as edited', () => {
  expect(mergeEdits(null, { name: 'x', same: 1 }, { name: 'a', same: 1 })).toMatchObject({
    draft: { name: 'x' },
    conflicts: ['name'],
  })
})
