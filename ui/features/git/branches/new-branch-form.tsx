import { useEffect, useId, useRef } from 'react'
import { useTranslation } from '../../../i18n'
import { isImeComposing } from '../../../shortcuts'

export function NewBranchForm({
  name,
  error,
  start,
  isBusy,
  onChange,
  onSubmit,
  onClose,
}: {
  name: string
  error: string | null
  /** What is checked out now. */
  start: string
  isBusy: boolean
  onChange: (name: string) => void
  onSubmit: () => void
  onClose: () => void
}) {
  const { t } = useTranslation()
  const headingId = useId()
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => field.current?.focus(), [])

  return (
    <form
      className="branch-popup"
      aria-labelledby={headingId}
      onSubmit={(event) => {
        event.preventDefault()
        if (name.trim()) onSubmit()
      }}
      onKeyDown={({ nativeEvent: event }) => {
        if (event.key !== 'Escape' || isImeComposing(event)) return
        event.preventDefault()
        event.stopPropagation()
        onClose()
      }}
    >
      <h2 id={headingId}>{t('conveyor.branches.newBranchTitle')}</h2>
      <input
        ref={field}
        type="text"
        className="mono"
        aria-labelledby={headingId}
        placeholder={t('conveyor.branches.newBranchPlaceholder')}
        spellCheck={false}
        value={name}
        onChange={(event) => onChange(event.target.value)}
      />
      <p className="muted small">{t('conveyor.branches.newBranchHint', { branch: start })}</p>
      {error !== null && (
        <p className="notice error small" role="alert">
          {error}
        </p>
      )}
      <div className="dialog-actions">
        <button type="button" onClick={onClose}>
          {t('common.cancel')}
        </button>
        <button type="submit" className="primary" disabled={isBusy || !name.trim()}>
          {t('conveyor.branches.createBranch')}
        </button>
      </div>
    </form>
  )
}
