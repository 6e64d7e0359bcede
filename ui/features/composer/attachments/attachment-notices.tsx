import { TriangleAlert, X } from 'lucide-react'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'

/** What is being read, and what could not be. */
export function AttachmentNotices() {
  const { t } = useTranslation()
  const error = useAppStore((state) => state.attachmentError)
  const isReading = useAppStore((state) => state.attachmentReads > 0)
  const { setAttachmentError, requestComposerFocus } = useAppStore.getState()
  return (
    <>
      {error && (
        <div role="alert" className="notice warning composer-attach-error">
          <TriangleAlert />
          <p>{error.message}</p>
          <IconButton
            title={t('common.close')}
            onClick={() => {
              setAttachmentError(null)
              requestComposerFocus()
            }}
          >
            <X />
          </IconButton>
        </div>
      )}
      {isReading && (
        <p role="status" className="muted small composer-attach-reading">
          {t('chat.attach.reading')}
        </p>
      )}
    </>
  )
}
