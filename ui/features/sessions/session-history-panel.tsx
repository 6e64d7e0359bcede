import './session-history-panel.css'
import { ChevronLeft, ChevronRight, ChevronsRight, Download, LoaderCircle, X } from 'lucide-react'
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { SessionHistoryPage } from '../../../shared/types/sessions'
import { useShowThinking } from '../../chat/bubbles/bubble-settings'
import { MessageBubble } from '../../chat/bubbles/message-bubble'
import { Spinning } from '../../chat/live/streaming-bubble'
import { groupToolMessages } from '../../chat/model/group-messages'
import { repeatsModel } from '../../chat/model/model-heads'
import { prepareChatMessages } from '../../chat/model/prepare-messages'
import { ToolGroupBubble } from '../../chat/tools/tool-group-bubble'
import { IconButton } from '../../controls/icon-button'
import { formatIpcError } from '../../failures'
import { useTranslation } from '../../i18n'
import { parseStoredMessage } from '../../model/messages/failed-answers'
import { useHistoryPage } from './use-history-page'

/** All that was ever said in the shown session, of which the chat holds only the end. */
export function SessionHistoryPanel({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const { data, isLoading, goTo } = useHistoryPage()
  const { notice, isExporting, exportAll } = useExport()
  const position = data && t('chat.history.page', { page: data.page, pages: data.totalPages })
  const isFirst = !data || data.page === 1
  const isLast = !data || data.page === data.totalPages

  return (
    <section className="session-history" aria-label={t('chat.history.title')}>
      <header>
        <IconButton title={t('chat.history.close')} onClick={onClose}>
          <X />
        </IconButton>
        <h2 className="truncate">{t('chat.history.title')}</h2>
        {data && (
          <span className="muted small">{t('chat.history.total', { total: data.total })}</span>
        )}
        <button
          type="button"
          className="quiet"
          title={t('chat.history.exportTitle')}
          aria-label={t('chat.history.exportTitle')}
          disabled={isExporting}
          onClick={exportAll}
        >
          {isExporting ? <LoaderCircle className="spinning" /> : <Download />}
          {t(isExporting ? 'chat.history.exporting' : 'chat.history.export')}
        </button>
        <span className="muted small">{position}</span>
      </header>
      {notice && (
        <p
          className={`notice truncate small ${notice.isError ? 'error' : 'success'}`}
          role={notice.isError ? 'alert' : 'status'}
          title={notice.text}
        >
          {notice.text}
        </p>
      )}
      {data && data.total > 0 ? (
        <Messages data={data} />
      ) : (
        <div className="session-history-empty muted">
          {isLoading && !data ? (
            <Spinning>{t('chat.history.loading')}</Spinning>
          ) : (
            t(data ? 'chat.history.empty' : 'chat.history.unavailable')
          )}
        </div>
      )}
      <footer>
        <button
          type="button"
          disabled={isFirst}
          aria-disabled={isLoading}
          onClick={() => data && goTo(data.page - 1)}
        >
          <ChevronLeft />
          {t('chat.history.previous')}
        </button>
        <span className="muted small">{position}</span>
        <button
          type="button"
          disabled={isLast}
          aria-disabled={isLoading}
          onClick={() => data && goTo(data.page + 1)}
        >
          {t('chat.history.next')}
          <ChevronRight />
        </button>
        <button
          type="button"
          title={t('chat.history.latest')}
          aria-label={t('chat.history.latest')}
          disabled={isLast}
          aria-disabled={isLoading}
          onClick={() => data && goTo(data.totalPages)}
        >
          <span className="session-history-latest">{t('chat.history.latest')}</span>
          <ChevronsRight />
        </button>
      </footer>
    </section>
  )
}

function Messages({ data }: { data: SessionHistoryPage }) {
  const { t } = useTranslation()
  const scroller = useRef<HTMLDivElement>(null)
  const items = useMemo(() => {
    const messages = data.messages.flatMap(parseStoredMessage)
    return groupToolMessages(prepareChatMessages(messages), t)
  }, [data, t])

  const isRepeated = repeatsModel(items, useShowThinking())

  // biome-ignore lint/correctness/useExhaustiveDependencies: each page is read from its top
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: 0 })
  }, [data.page])

  return (
    <div ref={scroller} className="session-history-messages">
      {items.map((item, index) =>
        item.kind === 'message' ? (
          <MessageBubble
            key={item.message.id}
            message={item.message}
            hideModelHeader={isRepeated[index]}
            readOnly
          />
        ) : (
          <ToolGroupBubble
            key={item.id}
            title={item.title}
            messages={item.messages}
            hideModelHeader={isRepeated[index]}
          />
        ),
      )}
    </div>
  )
}

interface Notice {
  text: string
  isError: boolean
}

function useExport() {
  const { t } = useTranslation()
  const [isExporting, setExporting] = useState(false)
  const [notice, setNotice] = useState<Notice | null>(null)

  async function run(): Promise<Notice | null> {
    const failed = (message: string) => ({
      text: t('chat.history.exportFailed', { message }),
      isError: true,
    })
    try {
      const result = await window.vellDesktop.session.exportMarkdown()
      if (result.ok) {
        return { text: t('chat.history.exported', { path: result.path }), isError: false }
      }
      return 'canceled' in result ? null : failed(result.error)
    } catch (error) {
      return failed(formatIpcError(error))
    }
  }

  async function exportAll() {
    if (isExporting) return
    setExporting(true)
    setNotice(null)
    setNotice(await run())
    setExporting(false)
  }
  return { notice, isExporting, exportAll }
}
