import { DialogBox, DialogOverlay, PromptBody } from '../controls/dialog'
import { StillWorking } from '../features/sessions/still-working'
import { useTranslation } from '../i18n'
import { useAppStore } from '../store'

/** The application's own question, above whatever an agent asks. */
export function AppConfirmDialog() {
  const { t } = useTranslation()
  const request = useAppStore((state) => state.confirmRequest)
  const answer = useAppStore((state) => state.resolveConfirm)

  if (!request) return null
  const { id, title, message, confirmLabel, cancelLabel, danger, endedRuntimes, unasked } = request
  const decline = () => answer(false)
  return (
    <DialogOverlay onBackdrop={decline}>
      <DialogBox
        key={id}
        unasked={unasked}
        prompt={title ?? t('common.confirm')}
        onCancel={decline}
      >
        {endedRuntimes && <StillWorking runtimeIds={endedRuntimes} />}
        <PromptBody text={message} />
        <div className="dialog-actions">
          <button
            type="button"
            data-autofocus={(danger && !unasked) || undefined}
            onClick={decline}
          >
            {cancelLabel ?? t('common.cancel')}
          </button>
          <button
            type="button"
            className={danger ? 'danger' : 'primary'}
            data-autofocus={(!danger && !unasked) || undefined}
            onClick={() => answer(true)}
          >
            {confirmLabel ?? t('common.confirm')}
          </button>
        </div>
      </DialogBox>
    </DialogOverlay>
  )
}
