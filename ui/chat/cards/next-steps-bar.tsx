import './cards.css'
import { Lightbulb } from 'lucide-react'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import type { NextStep } from '../model/next-steps'

export function NextStepsBar({ steps }: { steps: NextStep[] }) {
  const { t } = useTranslation()
  if (steps.length === 0) return null
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
    <div className="next-steps" role="group" aria-label={t('chat.nextSteps.title')}>
      <div className="next-steps-title">
        <Lightbulb size={14} />
        {t('chat.nextSteps.title')}
      </div>
      {steps.map(({ label, prompt }) => (
        <button
          key={prompt}
          type="button"
          title={prompt}
          onClick={() => useAppStore.getState().insertPrompt(prompt, true)}
        >
          {label}
        </button>
      ))}
    </div>
  )
}
