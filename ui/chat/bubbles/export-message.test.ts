import { expect, test } from 'vitest'
import { exportFileName } from './export-message'

test('an exported message is named by who wrote it and when', () => {
  const timestamp = new Date(2026, 2, 5, 9, 7, 2).getTime()
  expect(exportFileName({ role: 'assistant', timestamp })).toBe(
    'vell-desktop-2026-03-05T09-07-02.md',
  )
  expect(exportFileName({ role: 'user', timestamp })).toBe('vell-user-2026-03-05T09-07-02.md')
})
