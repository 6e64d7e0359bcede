/*
 * Holds what the file and image previews share: closing by clearing the target in the store, the
 * spinner, and the error line.
 */
import { LoaderCircle } from 'lucide-react'
import type { TextKey } from '../../../../shared/i18n'
import { inBackground } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import type { PreviewLoadError } from './preview-error'

/** Asks first when an edit would be lost. */
export const closePreview = () => inBackground(useAppStore.getState().setPreviewTarget(null))

export const PreviewLoading = () => (
  <div className="file-preview-centre">
    <LoaderCircle className="spinning" />
  </div>
)

export function PreviewErrorText({
  error,
  readFailed = 'files.preview.readFailed',
}: {
  error: PreviewLoadError
  readFailed?: TextKey
}) {
  const { t } = useTranslation()
  // Keyed by the error kinds that carry no text of their own; 'message' has no entry and is
  // handled before the lookup. Only the readFailed text can be replaced by the caller.
  const texts = {
    readFailed,
    saveFailed: 'files.preview.saveFailed',
    unsupportedFile: 'imageViewer.unsupportedFile',
  } as const
  return (
    <p className="file-preview-error notice error" role="alert">
      {error.kind === 'message' ? error.text : t(texts[error.kind])}
    </p>
  )
}
