import '../git-dialog.css'
import { LoaderCircle } from 'lucide-react'
import { useId, useState } from 'react'
import type { LinkedRepoStatus, ShipResult } from '../../../../shared/types/git'
import { DialogBox, DialogOverlay } from '../../../controls/dialog'
import { wrapFor } from '../../../controls/long-lines'
import { useAction } from '../../../controls/use-action'
import { useTranslation } from '../../../i18n'
import { PULL_REQUEST_BODY_TEMPLATE } from '../conveyor/drafts'
import { NewFilesField } from '../new-files-field'
import { ErrorLine } from './error-line'
import { RepoChanges } from './repo-changes'
import { failedRepoNames, mergeShipResults } from './ship-results'
import { ShipResults } from './ship-results-list'

interface ShipForm {
  message: string
  title: string
  body: string
  /** Checked ones, by repository. */
  newFiles: Record<string, string[]>
}

/** One message and one pull request text for every repository of a task, then what became of each. */
export function ShipAllDialog({
  workspaceId,
  rows,
  defaultTitle,
  onClose,
  onShipped,
}: {
  workspaceId: string
  rows: LinkedRepoStatus[]
  defaultTitle: string
  onClose: () => void
  onShipped: () => Promise<void>
}) {
  const { t } = useTranslation()
  const [form, setForm] = useState<ShipForm>({
    message: '',
    title: defaultTitle,
    body: PULL_REQUEST_BODY_TEMPLATE,
    newFiles: {},
  })
  const [result, setResult] = useState<ShipResult | null>(null)
  const { isBusy, error, act } = useAction()
  const failed = result ? failedRepoNames(result) : []

  const ship = (repos?: string[]) =>
    act(async () => {
      const message = form.message.trim()
      const title = form.title.trim()
      if (!message) throw new Error(t('conveyor.errors.commitMessageRequired'))
      if (!title) throw new Error(t('conveyor.errors.prTitleRequired'))
      const request = { message, title, body: form.body.trim(), newFiles: form.newFiles }
      try {
        const { linkedTask } = window.vellDesktop
        const answer = await linkedTask.ship(workspaceId, { ...request, ...(repos && { repos }) })
        setResult((earlier) => (repos && earlier ? mergeShipResults(earlier, answer) : answer))
      } finally {
        void onShipped()
      }
    })

  return (
    <DialogOverlay onBackdrop={() => isBusy || onClose()}>
      <DialogBox
        prompt={`${t('repoSets.ship.title')}\n${t('repoSets.ship.intro')}`}
        closeTitle={t('repoSets.dialog.closeAriaLabel')}
        closeDisabled={isBusy}
        onCancel={onClose}
        ignoresEscape={result === null}
        wide
      >
        <form
          className="git-dialog"
          onSubmit={(event) => {
            event.preventDefault()
            if (!result) ship()
          }}
        >
          {result ? (
            <ShipResults result={result} />
          ) : (
            <ShipFields form={form} rows={rows} disabled={isBusy} onChange={setForm} />
          )}
          <ErrorLine text={error} />
          <div className="dialog-actions">
            {result ? (
              <>
                {failed.length > 0 && (
                  <button type="button" disabled={isBusy} onClick={() => ship(failed)}>
                    {isBusy && <LoaderCircle className="spinning" />}
                    {t('repoSets.ship.retry')}
                  </button>
                )}
                <button type="button" className="primary" disabled={isBusy} onClick={onClose}>
                  {t('common.close')}
                </button>
              </>
            ) : (
              <>
                <button type="button" disabled={isBusy} onClick={onClose}>
                  {t('common.cancel')}
                </button>
                <button type="submit" className="primary" disabled={isBusy}>
                  {isBusy && <LoaderCircle className="spinning" />}
                  {t(isBusy ? 'repoSets.ship.shipping' : 'repoSets.ship.submit')}
                </button>
              </>
            )}
          </div>
        </form>
      </DialogBox>
    </DialogOverlay>
  )
}

function ShipFields({
  form,
  rows,
  disabled,
  onChange,
}: {
  form: ShipForm
  rows: LinkedRepoStatus[]
  disabled: boolean
  onChange: (form: ShipForm) => void
}) {
  const { t } = useTranslation()
  const id = useId()
  const { message, title, body, newFiles } = form
  return (
    <>
      <label htmlFor={`${id}-message`}>{t('conveyor.dialog.commitMessageLabel')}</label>
      <textarea
        id={`${id}-message`}
        data-autofocus
        rows={3}
        disabled={disabled}
        value={message}
        onChange={(event) => onChange({ ...form, message: event.target.value })}
      />
      <label htmlFor={`${id}-title`}>{t('conveyor.dialog.titleLabel')}</label>
      <input
        id={`${id}-title`}
        type="text"
        disabled={disabled}
        value={title}
        onChange={(event) => onChange({ ...form, title: event.target.value })}
      />
      <label htmlFor={`${id}-body`}>{t('conveyor.dialog.descriptionLabel')}</label>
      <textarea
        id={`${id}-body`}
        rows={5}
        disabled={disabled}
        value={body}
        wrap={wrapFor(body)}
        onChange={(event) => onChange({ ...form, body: event.target.value })}
      />
      <h3>{t('repoSets.ship.repositoriesLabel')}</h3>
      <ul className="ship-repos">
        {rows.map((row) => (
          <li key={row.name}>
            <div className="ship-repo">
              <strong className="truncate">{row.name}</strong>
              <span className="muted small truncate">
                {row.branch ?? t('conveyor.detachedBranch')}
              </span>
              <RepoChanges row={row} />
            </div>
            <NewFilesField
              files={row.newFiles}
              chosen={newFiles[row.name] ?? []}
              disabled={disabled}
              onChange={(chosen) =>
                onChange({ ...form, newFiles: { ...newFiles, [row.name]: chosen } })
              }
            />
          </li>
        ))}
      </ul>
    </>
  )
}
