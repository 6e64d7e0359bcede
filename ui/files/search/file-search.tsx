import './file-search.css'
import { FileText, LoaderCircle, Search, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { FileSearchResult } from '../../../shared/types/files'
import { openFilePreview } from '../../commands/open-file-preview'
import { DialogOverlay } from '../../controls/dialog'
import { IconButton } from '../../controls/icon-button'
import { keepTabInside, topLayer, useModalFocus } from '../../controls/modal-focus'
import { inBackground } from '../../failures'
import { useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'
import { useSearch } from './use-search'

/** Over the chat: the workspace's files by name or by what is in them. */
export function FileSearch({ isOpen, onClose }: { isOpen: boolean; onClose: () => void }) {
  const [contentMode, setContentMode] = useState(false)
  if (!isOpen) return null
  return <SearchPanel contentMode={contentMode} setContentMode={setContentMode} onClose={onClose} />
}

function SearchPanel({
  contentMode,
  setContentMode,
  onClose,
}: {
  contentMode: boolean
  setContentMode: (contentMode: boolean) => void
  onClose: () => void
}) {
  const { t } = useTranslation()
  const panel = useRef<HTMLDivElement>(null)
  const [query, setQuery] = useState('')
  const { results, error, isLoading } = useSearch(query, contentMode)
  const placeholder = t(
    contentMode ? 'files.search.contentPlaceholder' : 'files.search.namePlaceholder',
  )
  useModalFocus(panel)

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, shiftKey, ctrlKey, metaKey } = event
      // The keys that open it close it again.
      const isOpener = key.toLowerCase() === 'f' && shiftKey && (ctrlKey || metaKey)
      if (isImeComposing(event) || (key !== 'Escape' && !isOpener)) return
      // A question over the search is answered first.
      if (topLayer() !== panel.current) return
      event.preventDefault()
      event.stopImmediatePropagation()
      onClose()
    }
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [onClose])

  async function open(file: FileSearchResult): Promise<void> {
    // It closes by a toggle, which would open what the user has closed meanwhile.
    if ((await openFilePreview(file)) && useAppStore.getState().fileSearchOpen) onClose()
  }

  function renderResults() {
    if (isLoading) return <LoaderCircle className="file-search-loading spinning" />
    if (error !== null) {
      return (
        <p className="file-search-empty notice error" role="alert">
          {error}
        </p>
      )
    }
    if (results.length === 0) {
      const text = t(query.trim() ? 'files.search.noResults' : 'files.search.typeToSearch')
      return <p className="file-search-empty muted">{text}</p>
    }
    return results.map((file) => (
      <button
        key={file.relativePath}
        type="button"
        className="quiet file-search-result"
        onClick={() => inBackground(open(file))}
      >
        <FileText />
        <span>
          <span className="truncate">{file.relativePath}</span>
          {file.line !== undefined && (
            <span className="truncate muted small mono">
              {t('files.search.lineSnippet', { line: file.line, snippet: file.snippet ?? '' })}
            </span>
          )}
        </span>
      </button>
    ))
  }

  return (
    <DialogOverlay atTop onBackdrop={() => {}}>
      <div
        ref={panel}
        className="file-search"
        role="dialog"
        aria-modal="true"
        aria-label={t('chat.searchWorkspace.ariaLabel')}
        tabIndex={-1}
        onKeyDown={keepTabInside}
      >
        <div className="file-search-field">
          <Search />
          <input
            type="text"
            data-autofocus
            aria-label={placeholder}
            placeholder={placeholder}
            autoComplete="off"
            spellCheck={false}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
          />
          <button
            type="button"
            className="quiet small"
            aria-pressed={contentMode}
            onClick={() => setContentMode(!contentMode)}
          >
            {t(contentMode ? 'files.search.contentToggle' : 'files.search.filesToggle')}
          </button>
          <IconButton title={t('common.close')} onClick={onClose}>
            <X />
          </IconButton>
        </div>
        <div className="file-search-results">{renderResults()}</div>
        <footer className="muted small">
          <span role="status">{t('files.search.resultCount', { count: results.length })}</span>
          <span>{t('files.search.escToClose')}</span>
        </footer>
      </div>
    </DialogOverlay>
  )
}
