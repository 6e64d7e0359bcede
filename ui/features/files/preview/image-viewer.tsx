/*
 * Shows the picture chosen in the store and keeps it up to date with the disk. Each new occasion
 * from useRereading reads the file again; show compares the content with the last one and, if it
 * differs, turns it into either an address for an img or SVG source for SvgBlock. An error takes
 * the place of the picture until a reading brings content that can be shown. The length found by a
 * reading decides in turn whether the file stays watched.
 */
import './preview.css'
import { Image, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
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
import { useRereading } from './use-rereading'

/** A larger picture costs too much to be read every few seconds. */
const MAX_WATCHED_LENGTH = 1_000_000

/**
 * The two shapes have no tag; the drawing below tells them apart by which property is there.
 */
type Shown = { dataUrl: string } | { source: string }

/** An SVG file comes as text, and stays one where to draw it may hold the window. */
function toShown(file: AttachmentContent): Shown | null {
  if (file.kind === 'image') {
    return { dataUrl: `data:${file.image.mimeType};base64,${file.image.data}` }
  }
  const { name, content } = file
  // Text under another ending gives null, which show reports as an unsupported file.
  if (!/\.svg$/i.test(name)) return null
  // Percent-encoding matters for the address: a bare # in the SVG, as in a colour, would end its
  // data there.
  return isQuickToDraw(content, { isFile: true })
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
  const [isLarge, setLarge] = useState(false)
  const { occasion, isReading } = useRereading(!isLarge)
  const lastRead = useRef<string | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each occasion may bring a newer file
  useEffect(() => {
    let isCurrent = true
    function show(file: AttachmentContent): void {
      const content = file.kind === 'image' ? file.image.data : file.content
      // Unchanged content sets no state, so rereading does not disturb the picture, nor clear an
      // error that the img raised for this same content.
      if (content === lastRead.current) return
      lastRead.current = content
      const found = toShown(file)
      // An image is measured in base64, four characters for three bytes, so 1,000,000 characters
      // are about 750 kB of picture. Exactly that length is still watched.
      setLarge(content.length > MAX_WATCHED_LENGTH)
      setShown(found)
      setError(found ? null : { kind: 'unsupportedFile' })
    }
    function fail(failure: unknown): void {
      // Forgotten so that the same content, once it can be read again, passes the check in show
      // and clears the error.
      lastRead.current = null
      setError(toPreviewLoadError(failure, 'readFailed'))
    }
    isReading.current = true
    window.vellDesktop.files
      .readAttachment(path)
      .then(
        (file) => isCurrent && show(file),
        (failure) => isCurrent && fail(failure),
      )
      .finally(() => {
        // Only the current reading may lower the flag; an older one that ends late would otherwise
        // report the newer one as finished.
        if (isCurrent) isReading.current = false
      })
    return () => {
      isCurrent = false
    }
  }, [path, occasion])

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
            className="picture"
            src={shown.dataUrl}
            alt={name}
            onError={() => setError({ kind: 'unsupportedFile' })}
          />
        </div>
      )}
    </section>
  )
}
