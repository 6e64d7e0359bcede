import type { Page } from 'playwright-core'

interface KeptNotification extends EventTarget {
  title: string
  body?: string
}
declare global {
  var keptNotifications: KeptNotification[]
}

/** The desktop can't be read from here, so the notifications stay in the page. */
export async function keepNotifications(page: Page) {
  await page.evaluate(() => {
    globalThis.keptNotifications = []
    class Kept extends EventTarget implements KeptNotification {
      readonly body?: string
      constructor(
        readonly title: string,
        options: NotificationOptions,
      ) {
        super()
        this.body = options.body
        keptNotifications.push(this)
      }
      close(): void {
        keptNotifications = keptNotifications.filter((other) => other !== this)
        this.dispatchEvent(new Event('close'))
      }
    }
    Object.assign(globalThis, { Notification: Kept })
  })
  return {
    /** Those that the user still sees. */
    shown: () => page.evaluate(() => keptNotifications.map(({ title, body }) => ({ title, body }))),
    failFirst: () =>
      page.evaluate(() => void keptNotifications[0]!.dispatchEvent(new Event('error'))),
    clickFirst: () =>
      page.evaluate(() => void keptNotifications[0]!.dispatchEvent(new Event('click'))),
  }
}
