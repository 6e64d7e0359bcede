import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import { ClosableNotice } from '../strips/closable-notice'

/** What is being read, and what could not be. */
export function AttachmentNotices() {
  const { t } = useTranslation()
  const error = useAppStore((state) => state.attachmentError)
  const isReading = useAppStore((state) => state.attachmentReads > 0)
  const { setAttachmentError } = useAppStore.getState()
  return (
    <>
      {error && (
        <ClosableNotice
          tone="warning"
          text={error.message}
          onClose={() => setAttachmentError(null)}
        />
      )}
      {isReading && (
        <p role="status" className="muted small composer-attach-reading">
          {t('chat.attach.reading')}
        </p>
      )}
    </>
  )
}
