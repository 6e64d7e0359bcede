import { expect, test } from 'vitest'
import { openApp } from './app'

test('a window opens and quits without a trace', async () => {
  const { page, close } = await openApp()
  expect(await page.title()).toBe('Vell-Corvane')
  await close()
})
