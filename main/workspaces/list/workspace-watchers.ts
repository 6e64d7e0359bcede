import type { FileChangeEvent } from '../../../shared/types/files'
import type { FileService } from '../../files/file-service'

interface WatcherDeps {
  activeWorkspaceId(): string | null
  fileService(workspaceId: string | null): FileService | undefined
}

/** Watches the active workspace: its HEAD and branches always, its files while the page asks for them. */
export class WorkspaceWatchers {
  watchingWorkspaceId: string | null = null
  private gitWatchingWorkspaceId: string | null = null
  private fileWatchDemanded = false
  private readonly listeners: ((event: FileChangeEvent) => void)[] = []

  constructor(private readonly deps: WatcherDeps) {}

  onFileChange(listener: (event: FileChangeEvent) => void): void {
    this.listeners.push(listener)
  }

  readonly report = (event: FileChangeEvent): void => {
    for (const listener of this.listeners) listener(event)
  }

  setDemand(demanded: boolean): void {
    if (this.fileWatchDemanded === demanded) return
    this.fileWatchDemanded = demanded
    this.update()
  }

  update(): void {
    const active = this.deps.activeWorkspaceId()
    if (this.gitWatchingWorkspaceId !== active) {
      this.deps.fileService(this.gitWatchingWorkspaceId)?.stopGitWatching()
      this.gitWatchingWorkspaceId = active
      this.deps.fileService(active)?.startGitWatching(this.report)
    }
    const target = this.fileWatchDemanded ? active : null
    if (this.watchingWorkspaceId !== target) {
      this.deps.fileService(this.watchingWorkspaceId)?.stopWatching()
      this.watchingWorkspaceId = target
      this.deps.fileService(target)?.startWatching(this.report)
    }
  }

  /** After the active workspace got another file service. */
  reattach(): void {
    this.forget()
    this.update()
  }

  forget(): void {
    this.watchingWorkspaceId = null
    this.gitWatchingWorkspaceId = null
  }

  stop(): void {
    this.forget()
    this.fileWatchDemanded = false
  }
}
