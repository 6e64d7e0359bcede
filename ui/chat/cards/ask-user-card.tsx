import './cards.css'
import { CircleQuestionMark, LoaderCircle, Send } from 'lucide-react'
import { useRef, useState } from 'react'
import { cutText } from '../../../shared/text/cut-text'
import type { AskUserRequest } from '../../../shared/types/agent'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { useAction } from '../../controls/use-action'
import { inBackground } from '../../failures'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { keepAnswer, unsentAnswer } from '../../store/agent/unsent-answers'
import { shownWorkspaceId } from '../../store/prompts/composer'
import { useSecondsLeft } from './use-seconds-left'

const MAX_ASK_USER_OTHER_LENGTH = 2000

/** The oldest question that belongs to the open chat. */
export function AskUserCard() {
  const request = useAppStore(({ askUserRequests, sessionState }) =>
    askUserRequests.find(
      ({ sessionFile }) => !sessionFile || sessionFile === sessionState?.sessionFile,
    ),
  )
  return request ? <AskUserQuestionCard key={request.id} request={request} /> : null
}

function AskUserQuestionCard({ request }: { request: AskUserRequest }) {
  const { t } = useTranslation()
  const { id, question, options, multiSelect, recommended } = request
  const [selected, setSelected] = useState<string[]>([])
  const [otherText, setOtherText] = useState(() => unsentAnswer(id) ?? '')
  const [isOtherOpen, setIsOtherOpen] = useState(otherText !== '')
  const { isBusy: isSubmitting, error, act } = useAction()
  const card = useRef<HTMLElement>(null)
  useComposerFocusAfter(card)
  const other = (isOtherOpen && otherText.trim()) || null
  const secondsLeft = useSecondsLeft(useAppStore((state) => state.askUserDeadlines[id]))
  const hold = () => useAppStore.getState().holdAskUser(id)

  const send = (labels: string[], text: string | null) =>
    act(() => useAppStore.getState().answerAskUser(id, labels, text))

  function choose(label: string) {
    hold()
    if (!multiSelect) {
      send([label], other)
      return
    }
    setSelected(
      selected.includes(label) ? selected.filter((one) => one !== label) : [...selected, label],
    )
  }

  return (
    <section ref={card} className="card ask-user" aria-label={t('chat.askUser.ariaLabel')}>
      <div className="ask-user-question">
        <CircleQuestionMark size={16} />
        <p>{question}</p>
      </div>
      {multiSelect && <p className="muted small">{t('chat.askUser.multiSelectHint')}</p>}
      {secondsLeft > 0 && (
        <p className="muted small">{t('chat.askUser.autoSelectIn', { seconds: secondsLeft })}</p>
      )}
      {options.map(({ label, wholeLabel, description }) => (
        <button
          key={label}
          type="button"
          className="ask-user-option"
          title={wholeLabel}
          disabled={isSubmitting}
          aria-pressed={multiSelect ? selected.includes(label) : undefined}
          onClick={() => choose(label)}
        >
          <span className={`ask-user-mark${multiSelect ? ' ask-user-mark-many' : ''}`} />
          <span className="ask-user-label">
            {label}
            {label === recommended && (
              <span className="badge info">{t('chat.askUser.recommended')}</span>
            )}
            {description && <span className="ask-user-description">{description}</span>}
          </span>
        </button>
      ))}
      <button
        type="button"
        className="ask-user-option ask-user-other"
        disabled={isSubmitting}
        aria-pressed={isOtherOpen}
        onClick={() => {
          hold()
          setIsOtherOpen(!isOtherOpen)
        }}
      >
        <span className={`ask-user-mark${multiSelect ? ' ask-user-mark-many' : ''}`} />
        <span className="ask-user-label">{t('chat.askUser.otherLabel')}</span>
      </button>
      {isOtherOpen && (
        <textarea
          // biome-ignore lint/a11y/noAutofocus: the user has just asked for the box
          autoFocus
          rows={2}
          value={otherText}
          placeholder={t('chat.askUser.otherPlaceholder')}
          aria-label={t('chat.askUser.otherLabel')}
          onChange={({ target }) => {
            hold()
            const text = cutText(target.value, MAX_ASK_USER_OTHER_LENGTH)
            setOtherText(text)
            keepAnswer(id, { text, workspaceId: shownWorkspaceId(useAppStore.getState()) })
          }}
        />
      )}
      {error && (
        <p role="alert" className="ask-user-error">
          {error}
        </p>
      )}
      <div className="ask-user-footer">
        {multiSelect || isOtherOpen ? (
          <button
            type="button"
            className="primary"
            disabled={isSubmitting || (selected.length === 0 && !other)}
            onClick={() => {
              hold()
              send(selected, other)
            }}
          >
            {isSubmitting ? <LoaderCircle className="spinning" /> : <Send />}
            {t('chat.askUser.submit')}
          </button>
        ) : (
          <span className="muted small">{t('chat.askUser.pickOne')}</span>
        )}
        {isSubmitting && (
          <span className="muted small" role="status">
            <LoaderCircle size={12} className="spinning" /> {t('chat.askUser.sending')}
          </span>
        )}
        <button
          type="button"
          className="quiet"
          disabled={isSubmitting}
          onClick={() => inBackground(useAppStore.getState().dismissAskUser(id))}
        >
          {t('chat.askUser.dismiss')}
        </button>
      </div>
    </section>
  )
}
