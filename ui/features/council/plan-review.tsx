import { useRef } from 'react'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'

function CancelButton() {
  const { t } = useTranslation()
  return (
    <button type="button" onClick={useAppStore.getState().cancelCouncil}>
      {t('common.cancel')}
    </button>
  )
}

/** A council without a plan can only be put away. */
export function RefusalReview() {
  const box = useRef<HTMLDivElement>(null)
  useComposerFocusAfter(box)
  return (
    <div ref={box} className="council-review">
      <div>
        <CancelButton />
      </div>
    </div>
  )
}

/** What the user can do about a finished plan. */
export function PlanReview({
  feedback,
  onFeedback,
}: {
  feedback: string
  onFeedback: (text: string) => void
}) {
  const { t } = useTranslation()
  const box = useRef<HTMLDivElement>(null)
  const isStreaming = useAppStore((state) => state.isStreaming)
  const { reviseCouncilPlan, approveCouncilPlan } = useAppStore.getState()
  const canRevise = !isStreaming && feedback.trim() !== ''
  useComposerFocusAfter(box)

  async function revise() {
    if (!canRevise) return
    onFeedback('')
    if (!(await reviseCouncilPlan(feedback))) onFeedback(feedback)
  }

  return (
    <div ref={box} className="council-review">
      <div>
        <input
          value={feedback}
          placeholder={t('council.consensusPlan.reviseInputPlaceholder')}
          aria-label={t('council.consensusPlan.reviseInputPlaceholder')}
          disabled={isStreaming}
          onChange={({ target }) => onFeedback(target.value)}
          onKeyDown={({ key, nativeEvent }) => {
            if (key === 'Enter' && !isImeComposing(nativeEvent)) void revise()
          }}
        />
        <button type="button" disabled={!canRevise} onClick={revise}>
          {t('council.consensusPlan.reviseButton')}
        </button>
      </div>
      <div>
        <CancelButton />
        <button
          type="button"
          className="primary"
          disabled={isStreaming}
          onClick={approveCouncilPlan}
        >
          {t('council.consensusPlan.implementButton')}
        </button>
      </div>
    </div>
  )
}
