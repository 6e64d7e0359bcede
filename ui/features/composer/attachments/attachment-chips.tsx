import './attachments.css'
import { FileText, X } from 'lucide-react'
import type { ComposerAttachment } from '../../../../shared/types/files'
import { useTranslation } from '../../../i18n'

export function AttachmentChips({
  attachments,
  onRemove,
}: {
  attachments: ComposerAttachment[]
  onRemove: (path: string) => void
}) {
  const { t } = useTranslation()
  if (attachments.length === 0) return null
  return (
    <ul className="composer-chips">
      {attachments.map((attachment) => (
        <li key={attachment.path} className={`composer-chip composer-chip-${attachment.kind}`}>
          {attachment.kind === 'image' ? (
            <img
              className="picture"
              src={`data:${attachment.image.mimeType};base64,${attachment.image.data}`}
              alt={attachment.name}
            />
          ) : (
            <>
              <FileText />
              <span className="truncate" title={attachment.name}>
                {attachment.name}
              </span>
            </>
          )}
          <button
            type="button"
            aria-label={`${t('common.remove')}: ${attachment.name}`}
            onClick={() => onRemove(attachment.path)}
          >
            <X />
          </button>
        </li>
      ))}
    </ul>
  )
}
