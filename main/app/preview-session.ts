import { createHash } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { session, type WebContents } from 'electron'
import { resolveInsideWorkspace } from '../base/confinement'
import { denyPermissions } from './permissions'
import { followPreview } from './preview-files'
import {
  HTML_PREVIEW_PARTITION,
  isBlockedPreviewRequest,
  isLocalFileUrl,
  mayPreviewNavigate,
  PDF_PREVIEW_PARTITION,
  previewPreferences,
} from './preview-rules'

export interface PreviewPlace {
  /** The folder that the panels show now. */
  folder(): string | null
  isTrusted(folder: string | null): boolean
}

/** Trusted scripts too may read no more than their own workspace, wherever its links lead. */
async function mayLoad(
  partition: string,
  address: string,
  folder: string | null,
  isTrusted: boolean,
): Promise<boolean> {
  if (isBlockedPreviewRequest(partition, address, isTrusted)) return false
  if (!/^file:/i.test(address)) return true
  if (!folder || !isLocalFileUrl(address)) return false
  return resolveInsideWorkspace(folder, fileURLToPath(address), 'read').then(
    () => true,
    () => false,
  )
}

function filterRequests(
  partition: string,
  place: PreviewPlace,
  noteRequest: (address: string) => Promise<void>,
): void {
  const { webRequest } = session.fromPartition(partition)
  webRequest.onBeforeRequest(async ({ url }, answer) => {
    const folder = place.folder()
    const isAllowed = await mayLoad(partition, url, folder, place.isTrusted(folder)).catch(
      () => false,
    )
    if (isAllowed) await noteRequest(url)
    answer({ cancel: !isAllowed })
  })
}

/** Storage and origin of one workspace's pages, which so can't read those of another. */
function partitionOf(folder: string): string {
  const id = createHash('sha256').update(folder).digest('hex').slice(0, 24)
  return `${HTML_PREVIEW_PARTITION}-${id}`
}

/** Decides on every preview that the page embeds, before it exists. */
export function guardPreviews(page: WebContents, place: PreviewPlace): void {
  page.on('will-attach-webview', (event, preferences, params) => {
    const folder = place.folder()
    const forced = previewPreferences(params, place.isTrusted(folder))
    if (!forced || !folder) return event.preventDefault()
    // The page stays that folder's, whichever the panels show later.
    const own = forced.plugins ? place : { ...place, folder: () => folder }
    const partition = forced.plugins ? PDF_PREVIEW_PARTITION : partitionOf(folder)
    filterRequests(partition, own, followPreview(folder))
    denyPermissions(session.fromPartition(partition))
    delete preferences.preload
    params.partition = partition
    Object.assign(preferences, forced, { partition })
  })
}

/** No content opens windows; a preview stays on local files unless the workspace is trusted. */
export function guardContents(contents: WebContents, place: PreviewPlace): void {
  contents.setWindowOpenHandler(() => ({ action: 'deny' }))
  if (contents.getType() !== 'webview') return
  // Unlike `will-navigate`, this covers the frames inside a preview too.
  contents.on('will-frame-navigate', (event) => {
    if (!mayPreviewNavigate(event, place.isTrusted(place.folder()))) event.preventDefault()
  })
}
