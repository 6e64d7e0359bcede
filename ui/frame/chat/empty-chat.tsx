import logo from '../../../resources/icons/icon.svg?inline'
import { PRODUCT_NAME } from '../../controls/product'
import { type TextKey, useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { selectAgentLabel } from '../../store/labels'
import type { AppStore } from '../../store/store'

/** They are prompts for the agent, which reads English best. */
const EXAMPLE_PROMPTS = [
  'Explain this project structure',
  'Find all TODO comments',
  'Run the test suite',
  'Help me debug an error',
]

function agentStateText({ vellStatus, vellStartupPhase }: AppStore): TextKey {
  switch (vellStatus) {
    case 'running':
      return 'chat.emptyState.pickProject'
    case 'starting':
      return vellStartupPhase === 'waiting-on-engine'
        ? 'chat.emptyState.waitingOnEngine'
        : 'chat.emptyState.starting'
    case 'error':
      return 'chat.emptyState.startFailed'
    default:
      return 'chat.emptyState.chooseProject'
  }
}

export function EmptyChat({ className }: { className: string }) {
  const { t } = useTranslation()
  const agent = useAppStore(selectAgentLabel)
  const stateText = useAppStore(agentStateText)
  const status = useAppStore((state) => state.vellStatus)
  return (
    <div className={`chat-empty ${className}`}>
      <img src={logo} alt={PRODUCT_NAME} width={56} height={56} />
      <h1>{t('chat.emptyState.title')}</h1>
      <p className="muted">{t(stateText, { agent })}</p>
      {/* They keep their place for when the agent is up: by then someone may be writing below. */}
      {status !== 'error' && (
        <div className={`chat-examples${status === 'running' ? '' : ' chat-examples-later'}`}>
          {EXAMPLE_PROMPTS.map((prompt) => (
            <button
              key={prompt}
              type="button"
              onClick={() => useAppStore.getState().insertPrompt(prompt, true)}
            >
              {prompt}
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
