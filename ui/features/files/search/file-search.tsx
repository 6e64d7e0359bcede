/*
 * Draws the search panel over the chat and opens the file that is picked. The query and the mode
 * go into useSearch, whose answer is drawn as a spinner, an error, a hint or a list of buttons.
 * Picking a result waits for openFilePreview and closes the panel only if that succeeded. While
 * the panel is mounted, a key listener on the window closes it by Escape or by the shortcut that
 * opens it.
 */
import './file-search.css'
import { FileText, LoaderCircle, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { FileSearchResult } from '../../../../shared/types/files'
import { openFilePreview } from '../../../commands/open-file-preview'
import { IconButton } from '../../../controls/icon-button'
import { topLayer } from '../../../controls/modal-focus'
import { PathText } from '../../../controls/path-text'
import { SearchFrame } from '../../../controls/search-frame'
import { inBackground } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { isImeComposing, isLetterKey } from '../../../shortcuts'
import { useAppStore } from '../../../store'
import { useSearch } from './use-search'

/** Over the chat: the workspace's files by name or by what is in them. */
export function FileSearch({ isOpen, onClose }: { isOpen: boolean; onClose: () => void }) {
  // Kept here and not in the panel, which is unmounted on closing: the mode outlives a closing,
  // while the query starts empty each time.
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
  // SearchFrame gets this ref, and the key listener compares its element with the top layer.
  const panel = useRef<HTMLDivElement>(null)
  const [query, setQuery] = useState('')
  const { results, error, isLoading } = useSearch(query, contentMode)
  const placeholder = t(
    contentMode ? 'files.search.contentPlaceholder' : 'files.search.namePlaceholder',
  )

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { key, altKey, shiftKey, ctrlKey, metaKey } = event
      // The keys that open it close it again.
      const isOpener = isLetterKey(event, 'f') && shiftKey && !altKey && (ctrlKey || metaKey)
      // An Escape pressed while an input method is composing belongs to that input method and must
      // not close the search.
      if (isImeComposing(event) || (key !== 'Escape' && !isOpener)) return
      // A question over the search is answered first.
      if (topLayer() !== panel.current) return
      event.preventDefault()
      // Together with the capture phase this takes the key before handlers deeper in the page, so
      // that closing the search is all it does there.
      event.stopImmediatePropagation()
      onClose()
    }
    window.addEventListener('keydown', onKeyDown, { capture: true })
    // The capture option has to match the one used for adding, or the browser would not find the
    // listener and it would stay.
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [onClose])

  // The store is asked after the wait, since a value from the render could be out of date by then.
  // When the preview does not open, the search stays with its results.
  async function open(file: FileSearchResult): Promise<void> {
    // It closes by a toggle, which would open what the user has closed meanwhile.
    if ((await openFilePreview(file)) && useAppStore.getState().fileSearchOpen) onClose()
  }

  function renderResults() {
    // The order matters: a running search hides the last error and results, and an error is not
    // mistaken for an empty result.
    if (isLoading) return <LoaderCircle className="file-search-loading spinning" />
    if (error !== null) {
      return (
        <p className="search-frame-empty notice error" role="alert">
          {error}
        </p>
      )
    }
    if (results.length === 0) {
      // A query of blanks only counts as none: it gets the hint to type, not the message that
      // nothing was found.
      const text = t(query.trim() ? 'files.search.noResults' : 'files.search.typeToSearch')
      return <p className="search-frame-empty muted">{text}</p>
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
          <PathText path={file.relativePath} />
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
    <SearchFrame
      panel={panel}
      label={t('chat.searchWorkspace.ariaLabel')}
      placeholder={placeholder}
      query={query}
      tools={
        <>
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
        </>
      }
      onQueryChange={setQuery}
      onBackdrop={() => {}}
    >
      <div className="search-frame-results">{renderResults()}</div>
      <p className="search-frame-footer muted small">
        <span role="status">{t('files.search.resultCount', { count: results.length })}</span>
        <span>{t('files.search.escToClose')}</span>
      </p>
    </SearchFrame>
  )
}
