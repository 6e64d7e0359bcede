import type { Page } from 'playwright-core'

const TURN_TIMEOUT_MS = 60_000

/**
 * Types a prompt where a person would, and waits until the agent has finished its turn. Answers
 * false when it can't finish, since it asks something first.
 */
export async function converse(page: Page, prompt: string): Promise<boolean> {
  const [isOver] = await Promise.all([turnEnd(page), say(page, prompt)])
  // What streamed is drawn anew as a message.
  if (isOver) await page.locator('.chat-live').waitFor({ state: 'detached' })
  await settled(page)
  return isOver
}

async function say(page: Page, prompt: string): Promise<void> {
  const composer = page.locator('textarea:visible').last()
  await composer.fill(prompt)
  await composer.press('Enter')
}

const turnEnd = (page: Page): Promise<boolean> =>
  page.evaluate((limit) => {
    const { onEvent, onPendingPrompts, askUser } = window.vellDesktop
    const listeners: (() => void)[] = []
    return new Promise<boolean>((resolve, reject) => {
      setTimeout(() => reject(new Error('The agent did not finish in time')), limit)
      listeners.push(
        onEvent((pushed) => {
          if (JSON.stringify(pushed).includes('"type":"agent_end"')) resolve(true)
        }),
        onPendingPrompts((counts) => {
          if (Object.keys(counts).length > 0) resolve(false)
        }),
        askUser.onPending(({ requests }) => {
          if (requests.length > 0) resolve(false)
        }),
      )
    }).finally(() => {
      for (const stop of listeners) stop()
    })
  }, TURN_TIMEOUT_MS)

/** Waits until the page has drawn what it knows, fonts and all. */
export async function settled(page: Page): Promise<void> {
  await page.evaluate(async () => {
    await document.fonts.ready
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  })
}
