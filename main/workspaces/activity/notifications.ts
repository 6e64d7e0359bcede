import { type BrowserWindow, Notification } from 'electron'
import { type TextKey, t } from '../../../shared/i18n'
import type { WorkspaceActivationIntent } from '../../../shared/types/workspace'
import { showNotification } from '../../base/show-notification'
import { loadAppSettings } from '../../settings/app-settings'
import type { ActivityNotice } from './activity'

const NOTIFICATION_KEYS = {
  completed: 'notifications.completed',
  failed: 'notifications.failed',
  'needs-approval': 'notifications.needs-approval',
} satisfies Record<ActivityNotice['kind'], TextKey>

export interface WindowControls {
  getWindow(): BrowserWindow | null
  /** Brings the main window forward, a new one when there is none. */
  showWindow(): void
}

interface Attention {
  isEnabled: boolean
  isWindowFocused: boolean
  activeWorkspaceId: string | null
}

/** Only what happens where the user isn't looking is worth a notification. */
export function shouldNotify(
  { workspaceId }: Pick<ActivityNotice, 'workspaceId'>,
  { isEnabled, isWindowFocused, activeWorkspaceId }: Attention,
): boolean {
  return isEnabled && !!workspaceId && !(isWindowFocused && workspaceId === activeWorkspaceId)
}

export function notificationBody({ kind, sessionPath }: ActivityNotice): string {
  const body = t(NOTIFICATION_KEYS[kind])
  return sessionPath ? t('notifications.withSession', { body }) : body
}

export interface NotifierDeps {
  windowControls: WindowControls
  iconPath: string
  getActiveWorkspaceId(): string | null
  workspaceName(workspaceId: string): string | undefined
  pushActivation(intent: WorkspaceActivationIntent): void
}

/** Shows desktop notifications and remembers what the last clicked one asks to open. */
export class WorkspaceNotifier {
  private pendingActivation: WorkspaceActivationIntent | null = null
  /** One that nobody holds may be collected, and its click is lost. */
  private readonly open = new Map<Notification, ActivityNotice>()

  constructor(private readonly deps: NotifierDeps) {}

  async notify(notice: ActivityNotice): Promise<void> {
    const { windowControls, iconPath, getActiveWorkspaceId, workspaceName } = this.deps
    const { desktopNotifications } = await loadAppSettings()
    const attention = {
      isEnabled: desktopNotifications,
      isWindowFocused: windowControls.getWindow()?.isFocused() ?? false,
      activeWorkspaceId: getActiveWorkspaceId(),
    }
    const title = workspaceName(notice.workspaceId)
    if (!shouldNotify(notice, attention) || !Notification.isSupported() || title === undefined) {
      return
    }
    const notification = new Notification({
      title,
      body: notificationBody(notice),
      ...(iconPath && { icon: iconPath }),
    })
    this.open.set(notification, notice)
    notification.on('close', () => this.open.delete(notification))
    notification.on('click', () => {
      this.open.delete(notification)
      this.activate(notice)
    })
    notification.on('failed', () => this.open.delete(notification))
    showNotification(notification)
  }

  withdrawQuestion(workspaceId: string): void {
    for (const [notification, notice] of this.open) {
      if (notice.kind !== 'needs-approval' || notice.workspaceId !== workspaceId) continue
      this.open.delete(notification)
      notification.close()
    }
  }

  takePendingActivation(): WorkspaceActivationIntent | null {
    const intent = this.pendingActivation
    this.pendingActivation = null
    return intent
  }

  private activate({ kind: _, ...intent }: ActivityNotice): void {
    const { windowControls, workspaceName, pushActivation } = this.deps
    const exists = workspaceName(intent.workspaceId) !== undefined
    const hadWindow = windowControls.getWindow() !== null
    if (exists) this.pendingActivation = intent
    windowControls.showWindow()
    // A new window's page asks for it by itself.
    if (exists && hadWindow) pushActivation(intent)
  }
}
