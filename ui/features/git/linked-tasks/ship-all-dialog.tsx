import '../git-dialog.css'
import { LoaderCircle } from 'lucide-react'
import { useId, useState } from 'react'
import type { LinkedRepoStatus } from '../../../../shared/types/git'
import { DialogBox, DialogOverlay } from '../../../controls/dialog'
import { wrapFor } from '../../../controls/long-lines'
import { useTranslation } from '../../../i18n'
import { PULL_REQUEST_BODY_TEMPLATE } from '../conveyor/drafts'
import { NewFilesField } from '../new-files-field'
import { TrustOffer } from '../trust-offer'
import { ErrorLine } from './error-line'
import { RepoChanges } from './repo-changes'
import { failedRepoNames } from './ship-results'
import { ShipResults } from './ship-results-list'
import { retryFailed, type ShipForm, shipAll, shipRuns } from './ship-run'

/** One message and one pull request text for every repository of a task, then what became of each. */
export function ShipAllDialog({
  workspaceId,
  rows,
  defaultTitle,
  onClose,
}: {
  workspaceId: string
  rows: LinkedRepoStatus[]
  defaultTitle: string
  onClose: () => void
}) {
  const { t } = useTranslation()
  const run = shipRuns.useValue(workspaceId)
  const { isBusy = false, result = null, error = null } = run ?? {}
  const [written, setWritten] = useState<ShipForm | undefined>(run?.form)
  const form = written ?? {
    message: '',
    title: defaultTitle,
    body: PULL_REQUEST_BODY_TEMPLATE,
    newFiles: {},
  }
  const failed = result ? failedRepoNames(result) : []

  return (
    <DialogOverlay onBackdrop={() => isBusy || onClose()}>
      <DialogBox
        prompt={`${t('repoSets.ship.title')}\n${t('repoSets.ship.intro')}`}
        closeTitle={t('repoSets.dialog.closeAriaLabel')}
        closeDisabled={isBusy}
        onCancel={onClose}
        isWritten={result === null && written !== undefined}
        wide
      >
        <form
          className="git-dialog"
          onSubmit={(event) => {
            event.preventDefault()
            if (!result) shipAll(workspaceId, form, rows)
          }}
        >
          {result ? (
            <ShipResults result={result} />
          ) : (
            <ShipFields form={form} rows={rows} disabled={isBusy} onChange={setWritten} />
          )}
          <ErrorLine text={error} />
          <div className="dialog-actions">
            {result ? (
              <>
                {failed.length > 0 && (
                  <button type="button" disabled={isBusy} onClick={() => retryFailed(workspaceId)}>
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
            {row.problem?.isUntrusted && (
              <TrustOffer folder={row.workPath} reason={row.problem.text} />
            )}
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
