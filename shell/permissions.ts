import type { Protocol } from 'devtools-protocol'
import type { Session, WebContents } from 'electron'
import type { Contents } from './contents'
import { permissionHandlers } from './session'

type BrowserPermission = Protocol.Browser.PermissionType

/** The browser's name of each permission that can be granted here, and Electron's. */
const PERMISSIONS = [
  { name: 'audioCapture', permission: 'media', mediaType: 'audio' },
  { name: 'videoCapture', permission: 'media', mediaType: 'video' },
  { name: 'clipboardReadWrite', permission: 'clipboard-read' },
  { name: 'clipboardSanitizedWrite', permission: 'clipboard-sanitized-write' },
  { name: 'geolocation', permission: 'geolocation' },
] as const

/** Electron grants every permission to a session without these handlers. */
export function hasPermissionHandlers(session: Session): boolean {
  const { requestHandler, checkHandler } = permissionHandlers(session)
  return requestHandler !== null && checkHandler !== null
}

/** The browser can't ask us when a page wants something, so the application is asked beforehand. */
export async function grantedPermissions(
  contents: Contents,
  requestingUrl: string,
): Promise<BrowserPermission[]> {
  const { requestHandler, checkHandler } = permissionHandlers(contents.session)
  const asker = contents as unknown as WebContents
  const frame = { requestingUrl, isMainFrame: true }
  // The main process's notifications are shown through the page.
  const granted: BrowserPermission[] = ['notifications']
  for (const { name, permission, ...media } of PERMISSIONS) {
    const { origin } = new URL(requestingUrl)
    if (checkHandler?.(asker, permission, origin, { ...frame, ...media }) === false) continue
    const request = 'mediaType' in media ? { ...frame, mediaTypes: [media.mediaType] } : frame
    const isGranted = await new Promise<boolean>((resolve) =>
      requestHandler ? requestHandler(asker, permission, resolve, request) : resolve(true),
    )
    if (isGranted) granted.push(name)
  }
  return granted
}
