import type { WebPreferences } from 'electron'

export const HTML_PREVIEW_PARTITION = 'preview'
export const PDF_PREVIEW_PARTITION = 'persist:pdf-preview'

/** The shell's own PDF viewer: its component and the resources it loads. */
const PDF_VIEWER_ORIGINS = [
  'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai',
  'chrome://resources',
]

function parse(address: string): URL | null {
  try {
    return new URL(address)
  } catch {
    return null
  }
}

/** A file of this machine. With a host it would be a network share, and asking for it a leak. */
export function isLocalFileUrl(address: string): boolean {
  const url = parse(address)
  return url?.protocol === 'file:' && url.host === ''
}

function isPdfFileUrl(address: string): boolean {
  if (!isLocalFileUrl(address)) return false
  try {
    return decodeURIComponent(new URL(address).pathname).toLowerCase().endsWith('.pdf')
  } catch {
    return false
  }
}

function isPdfViewerUrl(address: string): boolean {
  const url = parse(address)
  return url !== null && PDF_VIEWER_ORIGINS.includes(`${url.protocol}//${url.host}`)
}

/** What a preview of an untrusted workspace may not load. */
export function isBlockedPreviewRequest(
  partition: string,
  address: string,
  trusted: boolean,
): boolean {
  if (trusted) return false
  return partition === PDF_PREVIEW_PARTITION
    ? !isPdfFileUrl(address) && !isPdfViewerUrl(address)
    : !isLocalFileUrl(address)
}

/** No frame of a preview goes to an address that another program would open. */
export function mayPreviewNavigate(
  { url, isMainFrame }: { url: string; isMainFrame: boolean },
  trusted: boolean,
): boolean {
  if (isLocalFileUrl(url)) return true
  if (!isMainFrame && (isPdfViewerUrl(url) || /^(about|data):/i.test(url))) return true
  return trusted && /^(https?|about|blob):/i.test(url)
}

/** The settings forced on a preview whatever the page asked for; null when it may not exist. */
export function previewPreferences(
  { src, partition }: { src?: string; partition?: string },
  trusted: boolean,
): WebPreferences | null {
  if (!src || !isLocalFileUrl(src)) return null
  const isPdf = partition === PDF_PREVIEW_PARTITION && isPdfFileUrl(src)
  return {
    nodeIntegration: false,
    nodeIntegrationInSubFrames: false,
    contextIsolation: true,
    sandbox: true,
    webSecurity: true,
    allowRunningInsecureContent: false,
    plugins: isPdf,
    javascript: isPdf || trusted,
  }
}
