import type { Page } from 'playwright-core'

const TURN_TIMEOUT_MS = 60_000

/** Types a prompt where a person would, and waits until the agent has finished its turn. */
export async function converse(page: Page, prompt: string): Promise<void> {
  const turn = page.evaluate(
    (limit) =>
      new Promise<void>((resolve, reject) => {
        setTimeout(() => reject(new Error('The agent did not finish in time')), limit)
        const stop = window.vellDesktop.onEvent((pushed) => {
          if (!JSON.stringify(pushed).includes('"type":"agent_end"')) return
          stop()
          resolve()
        })
      }),
    TURN_TIMEOUT_MS,
  )
  const composer = page.locator('textarea:visible').last()
  await composer.fill(prompt)
  await composer.press('Enter')
  await turn
  await settled(page)
}

/** Waits until the page has drawn what it knows, fonts and all. */
export async function settled(page: Page): Promise<void> {
  await page.evaluate(async () => {
    await document.fonts.ready
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  })
}
