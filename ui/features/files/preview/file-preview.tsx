/*
 * Shows the file chosen in the store, with its tools above and one of four bodies below: a PDF
 * page, drawn Markdown, an HTML page or the code editor. The text of all but PDFs goes through
 * useFileBuffer, which holds the edits, saves and reverts them, and reports to the store whether
 * something is unsaved. Markdown is drawn from the buffer, so unsaved edits show in it. HTML and
 * PDF pages are loaded from the disk by a webview, which is mounted again whenever its key
 * changes.
 */
import './preview.css'
import { Code, Eye, FileText, RotateCcw, Save, ShieldAlert, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { visibleName } from '../../../../shared/text/visible-text'
import type { WorkspaceRulesStatus } from '../../../../shared/types/permissions'
import { IconButton } from '../../../controls/icon-button'
import { lazily } from '../../../controls/lazily'
import { inBackground } from '../../../failures'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import type { PreviewTarget } from '../../../store/views/preview'
import { fileKindOf } from './file-kind'
import { toFileUrl } from './file-url'
import { MarkdownPreview } from './markdown-preview'
import { closePreview, PreviewErrorText, PreviewLoading } from './preview-state'
import { useFileBuffer } from './use-file-buffer'
import { usePreviewChanges } from './use-preview-changes'

// Nearly half of the page's code: no start waits for it.
const CodeEditor = lazily(async () => (await import('../editor/code-editor')).CodeEditor, {
  Loading: PreviewLoading,
})

const HTML_PREVIEW_PARTITION = 'preview'
/**
 * Electron keeps a partition on disk when its name starts with persist:, and otherwise in memory
 * only.
 */
const PDF_PREVIEW_PARTITION = 'persist:pdf-preview'
/**
 * Appended after toFileUrl, which encodes a # in the path as %23, so the first bare # in the
 * address is this one.
 */
const PDF_VIEW_OPTIONS = '#toolbar=0&navpanes=0'

/** The file beside the chat, to read and to edit. */
export function FilePreview() {
  const target = useAppStore((state) => state.previewTarget)
  // The key gives another path a fresh component, so neither the chosen view nor the buffer of one
  // file carries over to the next.
  return target?.kind === 'code' ? <OpenFile key={target.path} {...target} /> : null
}

function OpenFile({ path, relativePath, name }: PreviewTarget) {
  const { t } = useTranslation()
  const shownPath = relativePath || name
  const kind = fileKindOf(shownPath)
  const hasPreview = kind === 'markdown' || kind === 'html'
  const [view, setView] = useState<'preview' | 'source'>(hasPreview ? 'preview' : 'source')
  const isDirty = useAppStore((state) => state.editorDirty)
  // Hooks must run on each render, so this one is called for a PDF too and is told to read
  // nothing.
  const file = useFileBuffer(path, kind === 'pdf')
  const { content, savedContent, error } = file
  // Closed while a save runs, so that neither a second save nor a revert starts in the middle of
  // it.
  const canSave = isDirty && !file.isSaving

  function renderBody() {
    // This has to come before the null check: no text is read for a PDF, so its content stays null
    // and the spinner would never end.
    if (kind === 'pdf') {
      const src = toFileUrl(path) + PDF_VIEW_OPTIONS
      return <FileView src={src} partition={PDF_PREVIEW_PARTITION} title={name} />
    }
    // After a failed first reading the error line above stands alone. An error that comes later,
    // as from a save, leaves the loaded text on view.
    if (content === null || savedContent === null) return error ? null : <PreviewLoading />
    if (view === 'preview' && kind === 'markdown') {
      return <MarkdownPreview content={content} />
    }
    if (view === 'preview' && kind === 'html') {
      return <HtmlPreview path={path} name={name} saves={file.saves} />
    }
    return (
      <CodeEditor
        filePath={shownPath}
        value={content}
        savedValue={savedContent}
        readOnly={false}
        onChange={file.edit}
      />
    )
  }

  return (
    <section className="file-preview" aria-label={shownPath}>
      <header>
        <FileText className="file-preview-icon" />
        <h2 className="truncate mono small" dir="rtl" title={visibleName(shownPath)}>
          <bdi>{visibleName(shownPath)}</bdi>
        </h2>
        {(file.showsSaved || isDirty) && (
          <span className={`badge ${file.showsSaved ? 'success' : 'warning'}`} role="status">
            {t(file.showsSaved ? 'files.preview.savedBadge' : 'files.preview.modifiedBadge')}
          </span>
        )}
        <span className="file-preview-tools">
          {hasPreview && (
            <>
              <IconButton
                title={t('files.preview.sourceViewTitle')}
                aria-pressed={view === 'source'}
                onClick={() => setView('source')}
              >
                <Code />
              </IconButton>
              <IconButton
                title={t('files.preview.previewViewTitle')}
                aria-pressed={view === 'preview'}
                onClick={() => setView('preview')}
              >
                <Eye />
              </IconButton>
            </>
          )}
          {kind !== 'pdf' && (
            <>
              <IconButton
                title={t('files.preview.revertTitle')}
                disabled={!canSave}
                onClick={file.revert}
              >
                <RotateCcw />
              </IconButton>
              <IconButton
                title={t('files.preview.saveTitle')}
                disabled={!canSave}
                onClick={file.save}
              >
                <Save />
              </IconButton>
            </>
          )}
          <IconButton title={t('files.preview.closeTitle')} onClick={closePreview}>
            <X />
          </IconButton>
        </span>
      </header>
      {error && <PreviewErrorText error={error} />}
      {renderBody()}
    </section>
  )
}

/** A file as it is on disk, loaded anew when it or a part of it changes there, or it is opened again. */
function FileView(view: { src: string; partition: string; title: string }) {
  const openings = useAppStore((state) => state.previewOpenings)
  const changes = usePreviewChanges()
  // A webview with a new key is built anew and loads its page again. The space keeps the two
  // counts apart: 1 and 12 give "1 12", while 11 and 2 give "11 2".
  return <webview key={`${openings} ${changes}`} className="file-preview-page" {...view} />
}

function HtmlPreview({ path, name, saves }: { path: string; name: string; saves: number }) {
  const { t } = useTranslation()
  // Null until the status arrives, which leaves folder undefined, so the notice does not flash up
  // before the answer is known.
  const [rules, setRules] = useState<WorkspaceRulesStatus | null>(null)
  // A count and not a flag, since it is part of the key of FileView: each grant changes the key
  // and loads the page again. The saves count works the same way for a written file.
  const [trustGiven, setTrustGiven] = useState(0)
  const folder = rules?.workspacePath

  useEffect(() => {
    inBackground(window.vellDesktop.permissionRules.workspaceStatus(true).then(setRules))
  }, [])

  async function trustFolder(folder: string): Promise<void> {
    // Waited for before the count grows, so the page is loaded again only once the grant has been
    // answered. If the call fails, the notice stays and nothing reloads.
    setRules(await window.vellDesktop.permissionRules.setWorkspaceTrust(true, folder))
    setTrustGiven((count) => count + 1)
  }

  return (
    <>
      {folder && !rules?.trusted && (
        <div className="file-preview-trust notice warning small">
          <ShieldAlert className="file-preview-icon" />
          <span>{t('files.preview.scriptsDisabledNotice')}</span>
          <button type="button" onClick={() => inBackground(trustFolder(folder))}>
            {t('permissionRules.trustWorkspaceButton')}
          </button>
        </div>
      )}
      <FileView
        key={`${trustGiven} ${saves}`}
        src={toFileUrl(path)}
        partition={HTML_PREVIEW_PARTITION}
        title={name}
      />
    </>
  )
}
