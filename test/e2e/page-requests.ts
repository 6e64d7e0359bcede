import type { Page } from 'playwright-core'
import { BINDING } from '../../shell/messages'

/** The requests that the page sends to the main process from now on. */
export async function watchRequests(page: Page): Promise<string[]> {
  const requests: string[] = []
  const devtools = await page.context().newCDPSession(page)
  devtools.on('Runtime.bindingCalled', ({ payload }) => requests.push(payload))
  await devtools.send('Runtime.enable')
  await devtools.send('Runtime.addBinding', { name: BINDING })
  return requests
}
