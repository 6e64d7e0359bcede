import './preview.css'
import { Image, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { AttachmentContent } from '../../../shared/types/files'
import { visibleName } from '../../../shared/visible-text'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import type { PreviewTarget } from '../../store/views/preview'
import { type PreviewLoadError, toPreviewLoadError } from './preview-error'
import { closePreview, PreviewErrorText, PreviewLoading } from './preview-state'

/** An SVG file comes as text. */
function toDataUrl(file: AttachmentContent): string | null {
  if (file.kind === 'image') return `data:${file.image.mimeType};base64,${file.image.data}`
  if (!/\.svg$/i.test(file.name)) return null
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(file.content)}`
}

export function ImageViewer() {
  const target = useAppStore((state) => state.previewTarget)
  return target?.kind === 'image' ? <OpenImage key={target.path} {...target} /> : null
}

function OpenImage({ path, name }: PreviewTarget) {
  const { t } = useTranslation()
  const [dataUrl, setDataUrl] = useState<string | null>(null)
  const [error, setError] = useState<PreviewLoadError | null>(null)

  useEffect(() => {
    let isCurrent = true
    window.vellDesktop.files.readAttachment(path).then(
      (file) => {
        if (!isCurrent) return
        const url = toDataUrl(file)
        if (url) setDataUrl(url)
        else setError({ kind: 'unsupportedFile' })
      },
      (failure) => isCurrent && setError(toPreviewLoadError(failure, 'readFailed')),
    )
    return () => {
      isCurrent = false
    }
  }, [path])

  return (
    <section className="file-preview" aria-label={name}>
      <header>
        <Image className="file-preview-icon" />
        <h2 className="truncate mono small" title={visibleName(name)}>
          {visibleName(name)}
        </h2>
        <IconButton title={t('imageViewer.closeTitle')} onClick={closePreview}>
          <X />
        </IconButton>
      </header>
      {error && <PreviewErrorText error={error} readFailed="imageViewer.readFailed" />}
      {!error && !dataUrl && <PreviewLoading />}
      {!error && dataUrl && (
        <div className="file-preview-centre">
          <img src={dataUrl} alt={name} onError={() => setError({ kind: 'unsupportedFile' })} />
        </div>
      )}
    </section>
  )
}
