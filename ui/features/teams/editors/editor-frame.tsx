import './editors.css'
import { LoaderCircle, Plus, Save, Trash2, Undo2 } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { useTranslation } from '../../../i18n'
import type { EditorScope, TeamEditor } from './use-draft-editor'

/** The list of what is stored on the left, the draft on the right, and what to do with it below. */
export function EditorFrame<Draft extends object>({
  editor,
  make,
  rowDetail,
  root,
  hintActions,
  actions,
  children,
}: {
  editor: TeamEditor<Draft>
  make: () => Draft
  rowDetail: (entry: Draft) => ReactNode
  /** Where all are stored. */
  root: string
  /** Offered while nothing is open. */
  hintActions?: ReactNode
  actions?: ReactNode
  /** The form of the draft. */
  children: ReactNode
}) {
  const { t } = useTranslation()
  const { scope, draft, stored, isDirty, isBusy, notice } = editor
  const form = useRef<HTMLDivElement>(null)
  const maker = useRef<HTMLButtonElement>(null)
  const id = draft && editor.identify(draft).id

  // biome-ignore lint/correctness/useExhaustiveDependencies: another one is read from its top
  useLayoutEffect(() => {
    form.current?.scrollTo(0, 0)
    // Whoever asks for a new one names it first.
    if (maker.current !== document.activeElement) return
    form.current?.querySelector<HTMLElement>('input:not([readonly])')?.focus()
  }, [id])

  return (
    <div className="team-editor">
      <div className="team-editor-side">
        <button ref={maker} type="button" onClick={() => void editor.create(make)}>
          <Plus />
          {t(`team.${scope}.new`)}
        </button>
        <EntryList editor={editor} rowDetail={rowDetail} />
        <FolderProblems editor={editor} />
        <EngineLine editor={editor} root={root} />
      </div>
      {draft ? (
        <div className="team-editor-main">
          {/* In sight, however far down the form is. */}
          <div className="team-editor-messages">
            {notice && (
              <p role="status" className="notice success">
                {notice}
              </p>
            )}
            <Problems texts={editor.problems} />
          </div>
          <div ref={form} className="team-editor-form">
            {children}
          </div>
          <footer>
            <button
              type="button"
              className="primary"
              disabled={isBusy || !isDirty}
              onClick={() => void editor.save()}
            >
              {isBusy ? <LoaderCircle className="spinning" /> : <Save />}
              {t(`team.${scope}.save`)}
            </button>
            <button type="button" disabled={isBusy || !isDirty || !stored} onClick={editor.revert}>
              <Undo2 />
              {t(`team.${scope}.revert`)}
            </button>
            {actions}
            <button
              type="button"
              className="quiet team-editor-delete"
              disabled={isBusy}
              onClick={() => void editor.remove()}
            >
              <Trash2 />
              {t(`team.${scope}.delete`)}
            </button>
          </footer>
        </div>
      ) : (
        <div className="team-editor-hint">
          <p className="muted">{t(`team.${scope}.emptyHint`)}</p>
          {hintActions}
          <Problems texts={editor.problems} />
        </div>
      )}
    </div>
  )
}

/** In place of the editor, until there is something to edit. */
export function EditorLoading({ scope, error }: { scope: EditorScope; error: string | null }) {
  const { t } = useTranslation()
  if (error === null) return <LoaderCircle className="spinning team-editor-loading" />
  return (
    <p role="alert" className="notice error team-editor-failure">
      {t(`team.${scope}.loadFailed`, { message: error })}
    </p>
  )
}

function EntryList<Draft extends object>({
  editor,
  rowDetail,
}: {
  editor: TeamEditor<Draft>
  rowDetail: (entry: Draft) => ReactNode
}) {
  const { t } = useTranslation()
  const { scope, identify, entries, stored } = editor
  if (entries.length === 0) {
    return <p className="team-empty muted small">{t(`team.${scope}.empty`)}</p>
  }
  return (
    <ul className="team-editor-list">
      {entries.map((entry) => {
        const { id, name } = identify(entry)
        return (
          <li key={id}>
            <button
              type="button"
              className="quiet"
              aria-current={entry === stored}
              onClick={() => void editor.select(entry)}
            >
              <span className="truncate">{name || t(`team.${scope}.untitled`)}</span>
              {rowDetail(entry)}
            </button>
          </li>
        )
      })}
    </ul>
  )
}

/** Folders that couldn't be read; the others are listed all the same. */
function FolderProblems<Draft extends object>({ editor }: { editor: TeamEditor<Draft> }) {
  const { report, problemText } = editor
  if (!report?.problems.length) return null
  return (
    <ul className="notice warning small team-editor-problems">
      {report.problems.map(({ dir, code }) => (
        <li key={dir} title={dir}>
          {dir.split(/[\\/]/).at(-1)}: {problemText(code)}
        </li>
      ))}
    </ul>
  )
}

function EngineLine<Draft extends object>({
  editor,
  root,
}: {
  editor: TeamEditor<Draft>
  root: string
}) {
  const { t } = useTranslation()
  const { report, scope } = editor
  if (!report) return null
  return (
    <div className="team-editor-engine small">
      <p className="muted" title={root}>
        {t('team.roles.engineLine', { engine: report.engine })}
      </p>
      {!report.teamsExtensionPath && (
        <p className="tone warning">{t(`team.${scope}.extensionMissing`)}</p>
      )}
    </div>
  )
}

function Problems({ texts }: { texts: string[] }) {
  if (texts.length === 0) return null
  return (
    <ul role="alert" className="notice error team-problems">
      {texts.map((text, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same may be wrong twice
        <li key={index}>{text}</li>
      ))}
    </ul>
  )
}
