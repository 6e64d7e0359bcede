import type { CallbackResponse, OnBeforeRequestListenerDetails, Session } from 'electron'

type RequestFilter = (
  details: OnBeforeRequestListenerDetails,
  callback: (response: CallbackResponse) => void,
) => void

type PermissionRequestHandler = Parameters<Session['setPermissionRequestHandler']>[0]
type PermissionCheckHandler = Parameters<Session['setPermissionCheckHandler']>[0]

const sessions = new Map<string, PartitionSession>()

class PartitionSession
  implements Pick<Session, 'setPermissionRequestHandler' | 'setPermissionCheckHandler'>
{
  requestHandler: PermissionRequestHandler = null
  checkHandler: PermissionCheckHandler = null
  private filter: RequestFilter | null = null

  readonly webRequest = {
    onBeforeRequest: (filter: RequestFilter | null) => {
      this.filter = filter
    },
  }

  setPermissionRequestHandler(handler: PermissionRequestHandler): void {
    this.requestHandler = handler
  }

  setPermissionCheckHandler(handler: PermissionCheckHandler): void {
    this.checkHandler = handler
  }

  allowsRequest(url: string): Promise<boolean> {
    const { filter } = this
    if (!filter) return Promise.resolve(true)
    return new Promise((resolve) => {
      filter({ url } as OnBeforeRequestListenerDetails, ({ cancel }) => resolve(!cancel))
    })
  }
}

function partition(name: string): PartitionSession {
  const found = sessions.get(name) ?? new PartitionSession()
  sessions.set(name, found)
  return found
}

export const sessionOf = (name = ''): Session => partition(name) as unknown as Session

/** Whether the filters set on a content's session let a request go out. */
export const allowsRequest = (session: Session, url: string): Promise<boolean> =>
  (session as unknown as PartitionSession).allowsRequest(url)

export const permissionHandlers = (
  session: Session,
): Pick<PartitionSession, 'requestHandler' | 'checkHandler'> =>
  session as unknown as PartitionSession

export const session = { fromPartition: sessionOf }
