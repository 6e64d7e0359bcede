import { expect, test } from 'vitest'
import { joinFeatures } from './chromium'

test("the application's features are enabled beside ours, not in their place", () => {
  expect(joinFeatures(['--enable-features=Ours', '--other', '--enable-features=A,B'])).toEqual([
    '--other',
    '--enable-features=Ours,A,B',
  ])
})
