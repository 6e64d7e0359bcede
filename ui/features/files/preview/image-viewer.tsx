import './preview.css'
import { Image, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { visibleName } from '../../../../shared/text/visible-text'
import type { AttachmentContent } from '../../../../shared/types/files'
import { SvgBlock } from '../../../chat/markdown/svg-block'
import { isQuickToDraw } from '../../../chat/markdown/svg-cost'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import type { PreviewTarget } from '../../../store/views/preview'
import { type PreviewLoadError, toPreviewLoadError } from './preview-error'
import { closePreview, PreviewErrorText, PreviewLoading } from './preview-state'

/** Beside those that stand in the file itself. */
const MAX_REPEATED_SHAPES = 50_000

type Shown = { dataUrl: string } | { source: string }

/** An SVG file comes as text, and stays one when to draw it would hold the window. */
function toShown(file: AttachmentContent): Shown | null {
  if (file.kind === 'image') {
    return { dataUrl: `data:${file.image.mimeType};base64,${file.image.data}` }
  }
  const { name, content } = file
  if (!/\.svg$/i.test(name)) return null
  return isQuickToDraw(content, MAX_REPEATED_SHAPES + content.length)
    ? { dataUrl: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(content)}` }
    : { source: content }
}

export function ImageViewer() {
  const target = useAppStore((state) => state.previewTarget)
  return target?.kind === 'image' ? <OpenImage key={target.path} {...target} /> : null
}

function OpenImage({ path, name }: PreviewTarget) {
  const { t } = useTranslation()
  const [shown, setShown] = useState<Shown | null>(null)
  const [error, setError] = useState<PreviewLoadError | null>(null)

  useEffect(() => {
    let isCurrent = true
    window.vellDesktop.files.readAttachment(path).then(
      (file) => {
        if (!isCurrent) return
        const found = toShown(file)
        if (found) setShown(found)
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
      {!error && !shown && <PreviewLoading />}
      {!error && shown && 'source' in shown && (
        <div className="file-preview-text">
          <SvgBlock raw={shown.source} />
        </div>
      )}
      {!error && shown && 'dataUrl' in shown && (
        <div className="file-preview-centre">
          <img
            src={shown.dataUrl}
            alt={name}
            onError={() => setError({ kind: 'unsupportedFile' })}
          />
        </div>
      )}
    </section>
  )
}
