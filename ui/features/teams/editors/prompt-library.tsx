import './editors.css'
import { Check, LoaderCircle } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { matchesSearchTokens, searchTokens } from '../../../../shared/extensions/package-search'
import type { PromptLibraryReply, PromptLibraryRole } from '../../../../shared/types/teams'
import { DialogBox, DialogOverlay } from '../../../controls/dialog'
import { topLayer } from '../../../controls/modal-focus'
import { MoreRows } from '../../../controls/more-items'
import { SearchField } from '../../../controls/search-field'
import { shownLine } from '../../../controls/shown-line'
import { formatIpcError } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { isImeComposing } from '../../../shortcuts'

/** The search finds the others. */
const MAX_ROWS = 500

export interface LibraryPick {
  role: PromptLibraryRole
  prompt: string
}

/** Ready-made prompts. It stores nothing: the editor takes what is picked into its draft. */
export function PromptLibrary({
  onClose,
  onPick,
}: {
  onClose: () => void
  onPick: (pick: LibraryPick) => void
}) {
  const { t } = useTranslation()
  const [reply, setReply] = useState<PromptLibraryReply | null>(null)
  const [query, setQuery] = useState('')
  const [selectedId, setSelectedId] = useState<string | null>(null)
  const [isImporting, setImporting] = useState(false)
  const [importError, setImportError] = useState<string | null>(null)
  const content = useRef<HTMLDivElement>(null)
  const isClosed = useRef(false)
  const roles = reply?.ok ? reply.roles : null
  const selected = roles?.find(({ id }) => id === selectedId)
  const visible = useMemo(() => {
    const tokens = searchTokens(query)
    return (roles ?? []).filter(({ name, description, categoryName, id }) =>
      matchesSearchTokens(`${name} ${description} ${categoryName} ${id}`, tokens),
    )
  }, [roles, query])

  const load = useCallback((force: boolean) => {
    setReply(null)
    window.vellDesktop.teamRoles
      .promptLibrary(force)
      .then(setReply, (error) => setReply({ ok: false, error: formatIpcError(error) }))
  }, [])

  useEffect(() => {
    isClosed.current = false
    load(false)
    return () => {
      isClosed.current = true
    }
  }, [load])

  async function importPrompt(role: PromptLibraryRole | undefined) {
    if (!role || isImporting) return
    setImporting(true)
    setImportError(null)
    const answer = await window.vellDesktop.teamRoles
      .importPrompt(role.id)
      .catch((error) => ({ ok: false as const, error: formatIpcError(error) }))
    // Who cancelled wants it no more.
    if (isClosed.current) return
    setImporting(false)
    if (answer.ok) onPick(answer)
    else setImportError(answer.error || t('team.roles.promptImportFailed'))
  }

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Enter' || isImeComposing(event) || event.defaultPrevented) return
      if (!topLayer()?.contains(content.current)) return
      // A button does what it says; the chosen role is imported.
      const button = (event.target as Element).closest('button')
      if (button && button.ariaPressed !== 'true') return
      event.preventDefault()
      void importPrompt(selected)
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  })

  const title = t('team.roles.promptImportTitle')
  return (
    <DialogOverlay onBackdrop={onClose}>
      <DialogBox
        prompt={`${title}\n${t('team.roles.promptImportDescription')}`}
        closeTitle={t('common.close')}
        onCancel={onClose}
        wide
      >
        <div ref={content} className="team-library">
          <div className="team-library-search">
            <SearchField
              placeholder={t('team.roles.promptImportSearch')}
              query={query}
              onQuery={setQuery}
              autoFocus
            />
            {roles && (
              <span className="muted small">
                {t('team.roles.promptImportCount', { count: visible.length })}
              </span>
            )}
          </div>
          <div className="team-library-body">
            {!reply && (
              <p role="status" className="team-library-state muted">
                <LoaderCircle className="spinning" />
                {t('team.roles.promptImportLoading')}
              </p>
            )}
            {reply?.ok === false && (
              <div role="alert" className="team-library-state tone error">
                <p>{reply.error || t('team.roles.promptImportFailed')}</p>
                <button type="button" onClick={() => load(true)}>
                  {t('common.retry')}
                </button>
              </div>
            )}
            {roles && visible.length === 0 && (
              <p className="team-library-state muted">{t('team.roles.promptImportEmpty')}</p>
            )}
            {visible.length > 0 && (
              <ul className="team-library-list">
                {visible.slice(0, MAX_ROWS).map((role) => (
                  <LibraryRow
                    key={role.id}
                    role={role}
                    isSelected={role.id === selectedId}
                    onSelect={() => setSelectedId(role.id)}
                    onImport={() => void importPrompt(role)}
                  />
                ))}
                <MoreRows count={visible.length - MAX_ROWS} />
              </ul>
            )}
          </div>
          <div className="dialog-actions">
            {importError && (
              <p role="alert" className="tone error team-library-failure">
                {importError}
              </p>
            )}
            <button type="button" onClick={onClose}>
              {t('common.cancel')}
            </button>
            <button
              type="button"
              className="primary"
              disabled={!selected || isImporting}
              onClick={() => void importPrompt(selected)}
            >
              {isImporting && <LoaderCircle className="spinning" />}
              {t('team.roles.promptImportAction')}
            </button>
          </div>
        </div>
      </DialogBox>
    </DialogOverlay>
  )
}

function LibraryRow({
  role,
  isSelected,
  onSelect,
  onImport,
}: {
  role: PromptLibraryRole
  isSelected: boolean
  onSelect: () => void
  onImport: () => void
}) {
  return (
    <li>
      <button
        type="button"
        className="quiet"
        aria-pressed={isSelected}
        onClick={onSelect}
        onDoubleClick={onImport}
      >
        <span>{role.emoji}</span>
        <span className="team-library-text">
          <span className="team-library-name">
            <span className="truncate">{shownLine(role.name)}</span>
            <span className="badge">{shownLine(role.categoryName)}</span>
          </span>
          <span className="truncate muted small" title={role.description}>
            {shownLine(role.description)}
          </span>
        </span>
        {isSelected && <Check />}
      </button>
    </li>
  )
}
