import './copy-button.css'
import { Check, Copy } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '../i18n'
import { IconButton } from './icon-button'

const FEEDBACK_MS = 1500

export function CopyButton({
  text,
  className = '',
}: {
  /** A function where the text is long to make. */
  text: string | (() => string)
  className?: string
}) {
  const { t } = useTranslation()
  const [copied, setCopied] = useState(false)
  const timers = useRef(new Set<ReturnType<typeof setTimeout>>())
  useEffect(() => () => timers.current.forEach(clearTimeout), [])

  const label = t(copied ? 'common.copied' : 'common.copy')
  return (
    <IconButton
      className={`copy-button ${className}`}
      title={label}
      onClick={(event) => {
        event.stopPropagation()
        // Without the right to write, the text simply isn't copied.
        navigator.clipboard.writeText(typeof text === 'string' ? text : text()).catch(() => {})
        setCopied(true)
        timers.current.add(setTimeout(() => setCopied(false), FEEDBACK_MS))
      }}
    >
      {copied ? <Check /> : <Copy />}
    </IconButton>
  )
}
