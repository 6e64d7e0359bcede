import { Users } from 'lucide-react'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { isCouncilAtWork } from '../../model/council'
import { useAppStore } from '../../store'

export function CouncilButton({ isAgentDown, onAsk }: { isAgentDown: boolean; onAsk: () => void }) {
  const { t } = useTranslation()
  const isEnabled = useAppStore((state) => state.settings?.council.enabled)
  const isBusy = useAppStore((state) => state.isStreaming || isCouncilAtWork(state.councilRun))
  if (!isEnabled) return null
  return (
    <IconButton
      title={t(isAgentDown ? 'chat.council.startEngineFirst' : 'chat.council.planWithCouncil')}
      label={t('chat.council.planWithCouncil')}
      disabled={isAgentDown || isBusy}
      onClick={onAsk}
    >
      <Users />
    </IconButton>
  )
}
