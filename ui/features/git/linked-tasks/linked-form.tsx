/*
 * Wraps the fields of a view in a dialog box with a form, so that Enter and the submit button both
 * end in onSubmit.
 */
import './linked-tasks.css'
import type { ReactNode } from 'react'
import { DialogBox } from '../../../controls/dialog'
import { useTranslation } from '../../../i18n'

/** What the dialog of linked tasks shows at a time. */
export function LinkedForm({
  title,
  hint,
  isBusy,
  isWritten = false,
  onSubmit,
  onClose,
  children,
}: {
  title: string
  hint: string
  /**
   * Only disables the close button here; the fields and other buttons are for the caller to
   * disable.
   */
  isBusy: boolean
  /** No stray key closes it then. */
  isWritten?: boolean
  onSubmit: () => void
  onClose: () => void
  children: ReactNode
}) {
  const { t } = useTranslation()
  return (
    <DialogBox
      prompt={`${title}\n${hint}`}
      closeTitle={t('repoSets.dialog.closeAriaLabel')}
      closeDisabled={isBusy}
      onCancel={onClose}
      isWritten={isWritten}
      wide
    >
      <form
        className="linked-form"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault()
          onSubmit()
        }}
      >
        {children}
      </form>
    </DialogBox>
  )
}
