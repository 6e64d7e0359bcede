import { LoaderCircle, Sparkles } from 'lucide-react'
import { type FormEvent, type RefObject, useId, useRef } from 'react'
import { MAX_COMMIT_MESSAGE_LENGTH } from '../../../../shared/git/limits'
import { useTranslation } from '../../../i18n'
import { isImeComposing } from '../../../shortcuts'
import { NewFilesField } from '../new-files-field'
import { GitDialog } from './git-dialog'
import type { CommitDraft } from './steps'
import { type SuggestedMessage, useSuggestion } from './use-suggestion'

const SUGGESTION_ERRORS = {
  'timed-out': 'conveyor.draft.timedOut',
  'engine-unavailable': 'conveyor.draft.engineUnavailable',
  'generation-failed': 'conveyor.draft.failed',
} as const

export function CommitDialog({
  draft,
  suggested,
  onChange,
  onSubmit,
  onClose,
}: {
  draft: CommitDraft
  suggested: RefObject<SuggestedMessage | null>
  onChange: (draft: CommitDraft) => void
  onSubmit: () => void
  onClose: () => void
}) {
  const { t } = useTranslation()
  const id = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  const suggestion = useSuggestion(draft, onChange, suggested)
  const { message, pushAfter, newFiles, selectableNewFiles, hasTrackedChanges, error } = draft
  const hasContent = hasTrackedChanges || newFiles.length > 0
  const hasMessage = message.trim() !== ''
  const problem = !hasContent
    ? t('conveyor.errors.chooseNewFiles')
    : hasMessage
      ? undefined
      : t('conveyor.errors.commitMessageRequired')

  function submit(event?: FormEvent) {
    event?.preventDefault()
    if (!problem) onSubmit()
  }

  return (
    <GitDialog
      heading={t(pushAfter ? 'conveyor.commitAndPush' : 'conveyor.dialog.commitTitle')}
      error={error}
      submitLabel={t(pushAfter ? 'conveyor.commitAndPush' : 'conveyor.commit')}
      submitProblem={problem}
      isWritten={hasMessage}
      onSubmit={submit}
      onClose={onClose}
    >
      <label htmlFor={id}>{t('conveyor.dialog.commitMessageLabel')}</label>
      <textarea
        ref={field}
        id={id}
        data-autofocus
        rows={5}
        maxLength={MAX_COMMIT_MESSAGE_LENGTH}
        placeholder={suggestion.isGenerating ? t('conveyor.draft.generating') : undefined}
        value={message}
        onChange={(event) => onChange({ ...draft, message: event.target.value })}
        onKeyDown={({ nativeEvent: event }) => {
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
          if (!isImeComposing(event)) submit()
        }}
      />
      <div className="git-dialog-suggestion">
        <button
          type="button"
          title={t(hasContent ? 'conveyor.draft.suggestTitle' : 'conveyor.errors.chooseNewFiles')}
          disabled={suggestion.isGenerating || !hasContent}
          onClick={() => {
            // The button is about to lose the focus, and the text is what comes next.
            field.current?.focus()
            void suggestion.suggest()
          }}
        >
          {suggestion.isGenerating ? <LoaderCircle className="spinning" /> : <Sparkles />}
          {t('conveyor.draft.suggest')}
        </button>
        {suggestion.error && (
          <span className="muted small" role="status">
            {t(SUGGESTION_ERRORS[suggestion.error])}
          </span>
        )}
      </div>
      <NewFilesField
        files={selectableNewFiles}
        chosen={newFiles}
        onChange={(chosen) => onChange({ ...draft, newFiles: chosen })}
      />
    </GitDialog>
  )
}
