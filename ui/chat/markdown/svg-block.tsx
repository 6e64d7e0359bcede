import { Code, Eye } from 'lucide-react'
import { useMemo, useState } from 'react'
import { CopyButton } from '../../controls/copy-button'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { LineNumberedCode } from './line-numbered-code'
import { isQuickToDraw } from './svg-cost'

const SVG_START = /^(?:<\?xml.*?\?>\s*)?(?:<!--.*?-->\s*)?<svg[\s>]/is

export function isRenderableSvg(text: string): boolean {
  const trimmed = text.trim()
  return trimmed.slice(-6).toLowerCase() === '</svg>' && SVG_START.test(trimmed)
}

/** Drawn as an image, the document runs no script and loads nothing. */
export function SvgBlock({ raw }: { raw: string }) {
  const { t } = useTranslation()
  const isQuick = useMemo(() => isQuickToDraw(raw), [raw])
  const [wantsSource, setWantsSource] = useState(false)
  /** The text that the user wants drawn even if it is slow; one that replaces it is judged anew. */
  const [asked, setAsked] = useState<string>()
  const showsSource = wantsSource || (!isQuick && asked !== raw)
  const views = [
    { source: true, label: t('chat.svgBlock.viewSource'), icon: <Code /> },
    { source: false, label: t('chat.svgBlock.renderSvg'), icon: <Eye /> },
  ]
  return (
    <div className="markdown-svg">
      <div className="markdown-svg-bar">
        {views.map(({ source, label, icon }) => (
          <IconButton
            key={label}
            title={label}
            aria-pressed={source === showsSource}
            onClick={() => {
              setWantsSource(source)
              setAsked(raw)
            }}
          >
            {icon}
          </IconButton>
        ))}
        <CopyButton text={raw} />
      </div>
      {showsSource ? (
        <pre>
          <LineNumberedCode content={raw} lang="svg" />
        </pre>
      ) : (
        <img className="picture" src={svgAddress(raw)} alt={t('chat.svgBlock.renderedSvgAlt')} />
      )}
    </div>
  )
}

/** Half a surrogate pair can't be encoded; a cut-off text may end in one. */
const svgAddress = (raw: string) =>
  `data:image/svg+xml;utf8,${encodeURIComponent(raw.replace(/\p{Surrogate}/gu, '\uFFFD'))}`
