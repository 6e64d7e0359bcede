import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { eventually } from '../eventually'

/** Lets go of files over the page, as from the desktop. A busy browser loses a drag now and then. */
export async function dropFiles(page: Page, files: string[], at: { x: number; y: number }) {
  const devtools = await page.context().newCDPSession(page)
  const data = { items: [], files, dragOperationsMask: 1 }
  await eventually(async () => {
    const arrival = await page.evaluateHandle(() => ({
      drop: new Promise<boolean>((resolve) => {
        addEventListener('drop', () => resolve(true), { capture: true, once: true })
        setTimeout(() => resolve(false), 5_000)
      }),
    }))
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await devtools.send('Input.dispatchDragEvent', { type, ...at, data })
    }
    expect(await arrival.evaluate(({ drop }) => drop)).toBe(true)
  })
  await devtools.detach()
}
