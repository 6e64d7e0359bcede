import { useTranslation } from '../../i18n'
import { type ToolCallStatus, toolCallStatusLabel } from '../model/tool-vocabulary'

export function CallStatusWord({ status }: { status: ToolCallStatus | undefined }) {
  const { t } = useTranslation()
  if (!status) return null
  return (
    <span
      className={`chat-call-status chat-call-${status}${status === 'running' ? ' pulsing' : ''}`}
    >
      {toolCallStatusLabel(status, t)}
    </span>
  )
}
