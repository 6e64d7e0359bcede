import { app } from 'electron'
import { appLog } from '../base/app-log'
import { getGuiDataDir } from '../base/data-dir'
import { endApp } from '../base/lifetime'
import type { EditorGuard } from './editor-guard'
import { announceQuit } from './ending-instance'
import type { MainWindow } from './main-window'
import { callsAreAnswered, endAtOnce } from './open-calls'

/** The terminal sends a signal for it, and the launcher another. */
const ONE_CTRL_C_MS = 500

/** The quit in two passes: first whatever runs is ended, then the process. */
export class Quit {
  isQuitting = false
  private shutdown: Promise<void> | null = null
  private isShutDown = false

  install(editorGuard: EditorGuard, mainWindow: MainWindow): void {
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
    let signalledAt = 0
    const quitOnSignal = () => {
      const isRepeated = performance.now() - signalledAt > ONE_CTRL_C_MS
      signalledAt = performance.now()
      // A hung page may be unable to show the question, and the user insists.
      if (isRepeated && mainWindow.isHung && editorGuard.isAsking) editorGuard.confirmDiscard()
      app.quit()
    }
    // The shell hears each signal once, and would be ended by the next. Its listener comes first.
    void app.whenReady().then(() => {
      for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
        process.on(signal, quitOnSignal)
    })
    app.on('will-quit', (event) => {
      if (this.isShutDown) {
        // Nothing asynchronous may follow.
        appLog.flushSync()
        return
      }
      event.preventDefault()
      this.shutdown ??= this.shutDown()
    })
  }

  private async shutDown(): Promise<void> {
    await endApp()
    if (!(await callsAreAnswered())) process.once('exit', endAtOnce)
    this.isShutDown = true
    setImmediate(() => app.quit())
  }
}
