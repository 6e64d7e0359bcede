import type { Locator } from 'playwright-core'
import { expect } from 'vitest'
import { eventually } from '../eventually'

/** Waits until the user can see it without scrolling, with nothing lying over it. */
export const inSight = (locator: Locator) =>
  eventually(async () => {
    const isSeen = await locator.evaluate((element) => {
      const { x, y, width, height } = element.getBoundingClientRect()
      return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
    })
    expect(isSeen).toBe(true)
  })
