import './closable-notice.css'
import { TriangleAlert, X } from 'lucide-react'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'

/** What the user has to know stays above the message box until they close it. */
export function ClosableNotice({
  tone,
  text,
  onClose,
}: {
  tone: 'warning' | 'error'
  text: string
  onClose: () => void
}) {
  const { t } = useTranslation()
  return (
    <div role="alert" className={`notice ${tone} closable-notice`}>
      <TriangleAlert />
      <p>{text}</p>
      <IconButton
        title={t('common.close')}
        onClick={() => {
          onClose()
          useAppStore.getState().requestComposerFocus()
        }}
      >
        <X />
      </IconButton>
    </div>
  )
}
