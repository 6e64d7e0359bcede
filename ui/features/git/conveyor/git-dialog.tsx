import '../git-dialog.css'
import type { FormEvent, ReactNode } from 'react'
import { DialogBox, DialogOverlay } from '../../../controls/dialog'
import { useTranslation } from '../../../i18n'

/** A form over the window. No stray key or press closes it once somebody has written in it. */
export function GitDialog({
  heading,
  error,
  submitLabel,
  submitProblem,
  isWritten,
  onSubmit,
  onClose,
  children,
}: {
  heading: string
  error: string | null
  submitLabel: string
  /** Why it can't be sent yet. */
  submitProblem?: string
  isWritten: boolean
  onSubmit: (event: FormEvent) => void
  onClose: () => void
  children: ReactNode
}) {
  const { t } = useTranslation()
  return (
    <DialogOverlay onBackdrop={() => {}}>
      <DialogBox
        prompt={heading}
        closeTitle={t('conveyor.dialog.closeAriaLabel')}
        onCancel={onClose}
        isWritten={isWritten}
        wide
      >
        <form className="git-dialog" onSubmit={onSubmit}>
          {children}
          {error !== null && (
            <p className="notice error small git-notice-text" role="alert">
              {error}
            </p>
          )}
          <div className="dialog-actions">
            <button type="button" onClick={onClose}>
              {t('common.cancel')}
            </button>
            <button
              type="submit"
              className="primary"
              title={submitProblem}
              disabled={submitProblem !== undefined}
            >
              {submitLabel}
            </button>
          </div>
        </form>
      </DialogBox>
    </DialogOverlay>
  )
}
