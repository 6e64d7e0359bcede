import { app, globalShortcut } from 'electron'
import { killRemainingTrees } from '../agent/process-tree'
import { appLog } from '../base/app-log'
import { getGuiDataDir } from '../base/data-dir'
import { endAll } from '../base/lifetime'
import type { EditorGuard } from './editor-guard'
import { announceQuit } from './ending-instance'
import type { MainWindow } from './main-window'

/** How long agents may take to end by themselves before the application ends them. */
const AGENT_EXIT_MS = 1500

export interface QuitDeps {
  editorGuard: EditorGuard
  mainWindow: MainWindow
  /** Asks everything that runs to end. */
  stopServices(): void
  /** Writes what takes a moment, once the agents have ended. */
  settle(): Promise<void>
  /** Writes and frees what is left; nothing asynchronous may follow. */
  finish(): void
}

/** The quit in two passes: first whatever runs is ended, then the process. */
export class Quit {
  isQuitting = false
  private shutdown: Promise<void> | null = null
  private isShutDown = false

  install({ editorGuard, mainWindow, stopServices, settle, finish }: QuitDeps): void {
    app.on('window-all-closed', () => {
      if (process.platform !== 'darwin') app.quit()
    })
    app.on('before-quit', (event) => {
      if (!editorGuard.needsPrompt()) {
        this.isQuitting = true
        announceQuit(getGuiDataDir())
        return
      }
      event.preventDefault()
      void editorGuard.allowsLoss(mainWindow.get()).then((discard) => {
        if (discard) app.quit()
      })
    })
    app.on('will-quit', (event) => {
      if (this.isShutDown) {
        globalShortcut.unregisterAll()
        finish()
        return
      }
      event.preventDefault()
      this.shutdown ??= this.shutDown(stopServices, settle)
    })
  }

  private async shutDown(stopServices: () => void, settle: () => Promise<void>): Promise<void> {
    try {
      stopServices()
    } catch (error) {
      appLog.warn('app', 'Failed to stop workspaces on quit', error)
    }
    await Promise.all([killRemainingTrees(AGENT_EXIT_MS), endAll()])
    await settle().catch((error) => appLog.warn('app', 'Failed to settle on quit', error))
    this.isShutDown = true
    setImmediate(() => app.quit())
  }
}
