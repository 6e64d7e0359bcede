import { useEffect } from 'react'
import { DialogBox, DialogOverlay, PromptBody } from '../controls/dialog'
import { topLayer } from '../controls/modal-focus'
import { useTranslation } from '../i18n'
import { isImeComposing } from '../shortcuts'
import { useAppStore } from '../store'

/** The application's own question, above whatever an agent asks. */
export function AppConfirmDialog() {
  const { t } = useTranslation()
  const request = useAppStore((state) => state.confirmRequest)
  const answer = useAppStore((state) => state.resolveConfirm)
  const isShown = request !== null

  useEffect(() => {
    if (!isShown) return
    // Ahead of all others: the same key stops the turn that the question may be about.
    const onKeyDown = (event: KeyboardEvent) => {
      if (isImeComposing(event) || event.key !== 'Escape' || !isOnTop()) return
      event.preventDefault()
      answer(false)
    }
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [isShown, answer])

  if (!request) return null
  const { id, title, message, confirmLabel, cancelLabel, danger = false } = request
  const decline = () => answer(false)
  return (
    <div className="app-confirm">
      <DialogOverlay onBackdrop={decline}>
        <DialogBox key={id} prompt={title ?? t('common.confirm')} onCancel={decline}>
          <PromptBody text={message} />
          <div className="dialog-actions">
            <button type="button" data-autofocus={danger || undefined} onClick={decline}>
              {cancelLabel ?? t('common.cancel')}
            </button>
            <button
              type="button"
              className={danger ? 'danger' : 'primary'}
              data-autofocus={!danger || undefined}
              onClick={() => answer(true)}
            >
              {confirmLabel ?? t('common.confirm')}
            </button>
          </div>
        </DialogBox>
      </DialogOverlay>
    </div>
  )
}

/** An Escape belongs to what lies above: the palette or a menu. */
const isOnTop = () => topLayer()?.closest('.app-confirm') != null
