/*
 * Offers the workflow views a copy button, which shows a check mark as long as useCopy reports the
 * text as copied, and a preformatted block for scripts and logs.
 */
import { Check, Copy } from 'lucide-react'
import { IconButton } from '../../controls/icon-button'
import { useCopy } from '../../controls/use-copy'
import { useTranslation } from '../../i18n'
import { boundAccents } from '../../model/messages/bounded-accents'

const COPY_FEEDBACK_MS = 1200

export function WorkflowCopyButton({ text }: { text: string }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy(COPY_FEEDBACK_MS)
  return (
    <IconButton title={t('common.copy')} onClick={() => void copy(text)}>
      {isCopied ? <Check className="workflow-tone success" /> : <Copy />}
    </IconButton>
  )
}

/** Monospaced, with its line breaks and spaces. */
export const CodeText = ({ text }: { text: string }) => (
  <pre className="workflow-code">{boundAccents(text)}</pre>
)
