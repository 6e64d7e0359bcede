import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { app } from 'electron'
import { pathsEqual } from '../../shared/paths'

const DEV_SERVER_ENV = 'VELL_DESKTOP_DEV_SERVER_URL'

export interface PageSource {
  devServerUrl?: string
  indexFile: string
}

/** Where the window loads its page from, and so the only place whose requests count. */
export const pageSource = (): PageSource => ({
  devServerUrl: process.env[DEV_SERVER_ENV],
  indexFile: join(app.getAppPath(), 'dist', 'ui', 'index.html'),
})

function parseUrl(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

export function isTrustedRendererUrl(
  frameUrl: string,
  { devServerUrl, indexFile }: PageSource,
): boolean {
  const frame = parseUrl(frameUrl)
  if (!frame) return false
  if (devServerUrl) {
    const origin = parseUrl(devServerUrl)?.origin
    return origin !== undefined && origin !== 'null' && frame.origin === origin
  }
  try {
    // As paths, since an address has several spellings of "~", "[" and the like.
    return pathsEqual(fileURLToPath(frame), indexFile)
  } catch {
    return false
  }
}

export function assertTrustedSender(event: { senderFrame: { url: string } | null }): void {
  const url = event.senderFrame?.url
  if (!url || !isTrustedRendererUrl(url, pageSource())) {
    throw new Error('Unauthorized IPC sender')
  }
}
