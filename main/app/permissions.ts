import type { Session } from 'electron'
import { isTrustedRendererUrl, pageSource } from '../base/trusted-sender'

// A session without both handlers is granted everything: camera, clipboard, other programs.

export function denyPermissions(session: Session): void {
  session.setPermissionRequestHandler((_contents, _permission, answer) => answer(false))
  session.setPermissionCheckHandler(() => false)
}

interface Asker {
  isMainFrame: boolean
  requestingUrl?: string
}

function isGranted(permission: string, asker: Asker, mediaTypes: unknown[] = []): boolean {
  if (!asker.isMainFrame || !isTrustedRendererUrl(asker.requestingUrl ?? '', pageSource())) {
    return false
  }
  if (permission === 'media') return mediaTypes.length === 1 && mediaTypes[0] === 'audio'
  return permission === 'clipboard-read' || permission === 'clipboard-sanitized-write'
}

/** The clipboard, and the microphone for dictation, to the application's own page alone. */
export function grantPagePermissions(session: Session): void {
  session.setPermissionRequestHandler((_contents, permission, answer, request) =>
    answer(isGranted(permission, request, 'mediaTypes' in request ? request.mediaTypes : [])),
  )
  session.setPermissionCheckHandler((_contents, permission, _origin, check) =>
    isGranted(permission, check, [check.mediaType]),
  )
}
