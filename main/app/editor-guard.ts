import { type BrowserWindow, dialog, type MessageBoxOptions } from 'electron'
import { t } from '../../shared/i18n'

/** Knows whether the page holds an edit that a close, a quit or a reload would lose. */
export class EditorGuard {
  private dirty = false
  private fileName: string | null = null
  private discardConfirmed = false
  private asking: Promise<boolean> | null = null

  setDirty(dirty: boolean, fileName: string | null): void {
    this.dirty = dirty
    this.fileName = dirty ? fileName : null
    // Each new edit is asked about anew.
    if (dirty) this.discardConfirmed = false
  }

  reset(): void {
    this.setDirty(false, null)
    this.discardConfirmed = false
  }

  get isAsking(): boolean {
    return this.asking !== null
  }

  needsPrompt(): boolean {
    return this.dirty && !this.discardConfirmed
  }

  confirmDiscard(): void {
    this.discardConfirmed = true
  }

  promptMessage(): string {
    return this.fileName
      ? t('editorGuard.discardFile', { fileName: this.fileName })
      : t('editorGuard.discard')
  }

  /** Asks the user when there is something to lose. True: go on. */
  async allowsLoss(window: BrowserWindow | null): Promise<boolean> {
    if (!this.needsPrompt()) return true
    // A close and a quit that come together are one question.
    this.asking ??= this.askToDiscard(window).finally(() => {
      this.asking = null
    })
    const discard = await this.asking
    if (discard) this.confirmDiscard()
    return discard
  }

  private async askToDiscard(window: BrowserWindow | null): Promise<boolean> {
    const parent = window && !window.isDestroyed() ? window : null
    if (parent && !parent.isVisible()) parent.show()
    const options: MessageBoxOptions = {
      type: 'warning',
      title: t('editorGuard.title'),
      message: this.promptMessage(),
      buttons: [t('editorGuard.discardButton'), t('editorGuard.keepEditing')],
      defaultId: 1,
      cancelId: 1,
    }
    const { response } = await (parent
      ? dialog.showMessageBox(parent, options)
      : dialog.showMessageBox(options))
    return response === 0
  }
}
