import { useEffect, useId, useRef } from 'react'
import type { NoteInput } from '../../../shared/types/sessions'
import { wrapFor } from '../../controls/long-lines'
import { useAction } from '../../controls/use-action'
import { useTranslation } from '../../i18n'
import { GLOBAL_SCOPE, parseTags } from '../../model/notes/find-notes'
import type { NoteDraft } from '../../store/views/notes'

/** Where a new note is written, or one is changed. */
export function NoteForm({
  draft,
  onChange,
  workspaceId,
  workspaceName,
  onSubmit,
  onCancel,
}: {
  draft: NoteDraft
  onChange: (draft: NoteDraft) => void
  workspaceId: string | null
  workspaceName: string | null
  /** May fail: the form then stays and says why. */
  onSubmit: (input: NoteInput) => Promise<void>
  onCancel: () => void
}) {
  const { t } = useTranslation()
  const id = useId()
  const titleField = useRef<HTMLInputElement>(null)
  const { title, body, tags, scope } = draft
  const { isBusy, error, act } = useAction()
  const heading = t(draft.noteId ? 'notes.form.editHeading' : 'notes.newNoteButton')
  const isComplete = title.trim() !== '' && body.trim() !== ''

  useEffect(() => titleField.current?.focus(), [])

  const save = () =>
    act(() => onSubmit({ title: title.trim(), body: body.trim(), tags: parseTags(tags), scope }))

  return (
    // Saved, the draft goes: nothing may be added to it meanwhile.
    <section className="page notes note-form" aria-label={heading} inert={isBusy}>
      <header className="page-heading notes-header">
        <h1>{heading}</h1>
      </header>
      <div className="note-form-fields">
        <label htmlFor={`${id}-title`}>{t('notes.form.titleLabel')}</label>
        <input
          ref={titleField}
          id={`${id}-title`}
          type="text"
          placeholder={t('notes.form.titlePlaceholder')}
          value={title}
          onChange={(event) => onChange({ ...draft, title: event.target.value })}
        />
        <label htmlFor={`${id}-body`}>{t('notes.form.bodyLabel')}</label>
        <textarea
          id={`${id}-body`}
          className="mono"
          rows={8}
          placeholder={t('notes.form.bodyPlaceholder')}
          value={body}
          wrap={wrapFor(body)}
          onChange={(event) => onChange({ ...draft, body: event.target.value })}
        />
        <label htmlFor={`${id}-tags`}>{t('notes.form.tagsLabel')}</label>
        <input
          id={`${id}-tags`}
          type="text"
          placeholder={t('notes.form.tagsPlaceholder')}
          value={tags}
          onChange={(event) => onChange({ ...draft, tags: event.target.value })}
        />
        <span id={`${id}-scope`}>{t('notes.form.scopeLabel')}</span>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out so */}
        <div role="group" aria-labelledby={`${id}-scope`} className="note-form-scopes">
          <ScopeButton
            active={scope === GLOBAL_SCOPE}
            label={t('common.global')}
            onClick={() => onChange({ ...draft, scope: GLOBAL_SCOPE })}
          />
          {workspaceId !== null && (
            <ScopeButton
              active={scope === workspaceId}
              label={workspaceName || t('notes.form.thisWorkspaceFallback')}
              onClick={() => onChange({ ...draft, scope: workspaceId })}
            />
          )}
        </div>
        {error !== null && (
          <p role="alert" className="notice error">
            {error || t('notes.form.saveFailed')}
          </p>
        )}
      </div>
      <footer className="note-form-actions">
        <button type="button" onClick={onCancel}>
          {t('common.cancel')}
        </button>
        <button type="button" className="primary" disabled={!isComplete || isBusy} onClick={save}>
          {t(isBusy ? 'notes.form.saving' : 'common.save')}
        </button>
      </footer>
    </section>
  )
}

function ScopeButton({
  active,
  label,
  onClick,
}: {
  active: boolean
  label: string
  onClick: () => void
}) {
  return (
    <button type="button" aria-pressed={active} onClick={onClick}>
      {label}
    </button>
  )
}
