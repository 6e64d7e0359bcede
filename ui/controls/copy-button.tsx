import './copy-button.css'
import { Check, Copy } from 'lucide-react'
import { useTranslation } from '../i18n'
import { IconButton } from './icon-button'
import { useCopy } from './use-copy'

export function CopyButton({
  text,
  className = '',
}: {
  /** A function where the text is long to make. */
  text: string | (() => string)
  className?: string
}) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy()
  const label = t(isCopied ? 'common.copied' : 'common.copy')
  return (
    <IconButton
      className={`copy-button ${className}`}
      title={label}
      onClick={() => void copy(typeof text === 'string' ? text : text())}
    >
      {isCopied ? <Check /> : <Copy />}
    </IconButton>
  )
}
