/*
 * Keeps the shell of each workspace in a map and passes input, sizes, acknowledgements and stops
 * to it by the workspace's id. An entry is made as soon as a start begins and goes when the shell
 * ends, is stopped or fails to start. Without an entry, these calls do nothing.
 */
import type { TerminalStartInfo } from '../../shared/types/files'
import { type TerminalOptions, TerminalService } from './terminal-service'

interface Entry {
  service: TerminalService
  info: Promise<TerminalStartInfo>
}

/** At most one shell a workspace. */
export class WorkspaceTerminals {
  private readonly entries = new Map<string, Entry>()

  /** Answers the shell that runs already, if there is one. */
  start(
    workspaceId: string,
    options: TerminalOptions,
    onData: (data: string) => void,
    onExit: (exitCode: number, signal?: number) => void,
  ): Promise<TerminalStartInfo> {
    const running = this.entries.get(workspaceId)
    if (running) {
      // A new page won't acknowledge what an earlier one was sent, and without the reset the shell
      // could stay paused.
      running.service.resetFlow()
      return running.info
    }
    const service = new TerminalService()
    const forget = () => {
      // A start that was stopped midway fails late, when a newer shell may already hold this
      // place; that entry must stay.
      if (this.entries.get(workspaceId)?.service === service) this.entries.delete(workspaceId)
    }
    const info = service.start(options, onData, (exitCode, signal) => {
      forget()
      onExit(exitCode, signal)
    })
    this.entries.set(workspaceId, { service, info })
    info.catch(forget)
    return info
  }

  /** What is typed while the shell starts waits for it. */
  async write(workspaceId: string, data: string): Promise<void> {
    const entry = this.entries.get(workspaceId)
    await entry?.info
    entry?.service.write(data)
  }

  async resize(workspaceId: string, cols: number, rows: number): Promise<void> {
    const entry = this.entries.get(workspaceId)
    await entry?.info
    entry?.service.resize(cols, rows)
  }

  acknowledge(workspaceId: string, length: number): void {
    this.entries.get(workspaceId)?.service.acknowledge(length)
  }

  async stop(workspaceId: string): Promise<void> {
    const entry = this.entries.get(workspaceId)
    // Removed before the wait, so that a start in the meantime gets a new shell and not the one
    // that is ending.
    this.entries.delete(workspaceId)
    await entry?.service.stop()
  }
}
