import { useId } from 'react'
import type { BranchTarget } from '../../../../shared/types/git'
import { wrapFor } from '../../../controls/long-lines'
import { useTranslation } from '../../../i18n'
import { draftsOf, type PullRequestDraft } from './drafts'
import { GitDialog } from './git-dialog'

export interface PullRequestForm extends PullRequestDraft {
  target: BranchTarget
  error: string | null
}

export function PullRequestDialog({
  form,
  onChange,
  onSubmit,
  onClose,
}: {
  form: PullRequestForm
  onChange: (form: PullRequestForm) => void
  onSubmit: () => void
  onClose: () => void
}) {
  const { t } = useTranslation()
  const id = useId()
  const { title, base, body, error } = form
  return (
    <GitDialog
      heading={t('conveyor.dialog.prTitle')}
      error={error}
      submitLabel={t('conveyor.createPrButton')}
      isWritten={draftsOf(form.target.folder).pullRequest !== undefined}
      onSubmit={(event) => {
        event.preventDefault()
        if (title.trim()) onSubmit()
        else onChange({ ...form, error: t('conveyor.errors.prTitleRequired') })
      }}
      onClose={onClose}
    >
      <label htmlFor={`${id}-title`}>{t('conveyor.dialog.titleLabel')}</label>
      <input
        id={`${id}-title`}
        type="text"
        data-autofocus
        value={title}
        onChange={(event) => onChange({ ...form, title: event.target.value })}
      />
      <label htmlFor={`${id}-base`}>{t('conveyor.dialog.baseBranchLabel')}</label>
      <input
        id={`${id}-base`}
        type="text"
        placeholder={t('conveyor.dialog.baseBranchPlaceholder')}
        value={base}
        onChange={(event) => onChange({ ...form, base: event.target.value })}
      />
      <label htmlFor={`${id}-body`}>{t('conveyor.dialog.descriptionLabel')}</label>
      <textarea
        id={`${id}-body`}
        rows={7}
        value={body}
        wrap={wrapFor(body)}
        onChange={(event) => onChange({ ...form, body: event.target.value })}
      />
    </GitDialog>
  )
}
