import { session, type WebContents } from 'electron'
import {
  isBlockedPreviewRequest,
  isLocalFileUrl,
  PREVIEW_PARTITIONS,
  previewPreferences,
} from './preview-rules'

/** Puts the request filter on the partitions that file previews live in. */
export function hardenPreviewSession(isTrusted: () => boolean): void {
  for (const partition of PREVIEW_PARTITIONS) {
    session.fromPartition(partition).webRequest.onBeforeRequest(({ url }, answer) => {
      answer({ cancel: isBlockedPreviewRequest(partition, url, isTrusted()) })
    })
  }
}

/** Decides on every preview that the page embeds, before it exists. */
export function guardPreviews(page: WebContents, isTrusted: () => boolean): void {
  page.on('will-attach-webview', (event, preferences, params) => {
    const forced = previewPreferences(params, isTrusted())
    if (!forced) return event.preventDefault()
    delete preferences.preload
    Object.assign(preferences, forced)
  })
}

/** No content opens windows; a preview stays on local files unless the workspace is trusted. */
export function guardContents(contents: WebContents, isTrusted: () => boolean): void {
  contents.setWindowOpenHandler(() => ({ action: 'deny' }))
  if (contents.getType() !== 'webview') return
  contents.on('will-navigate', (event) => {
    if (!isLocalFileUrl(event.url) && !isTrusted()) event.preventDefault()
  })
}
