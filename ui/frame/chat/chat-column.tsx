import { LoaderCircle } from 'lucide-react'
import { useEffect, useState } from 'react'
import { AskUserCard } from '../../chat/cards/ask-user-card'
import { ChatHint } from '../../chat/cards/chat-hint'
import { ChatSearch } from '../../chat/search/chat-search'
import { Composer } from '../../features/composer/composer'
import { FormerModeNotice } from '../../features/composer/pickers/former-mode-notice'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { FramePacer, useFrameState } from '../../store/frame-state'
import { selectAgentLabel } from '../../store/labels'
import { CHAT_PANES } from '../panes'
import { messageColumnClass, useChatWidth } from './chat-width'
import { Conversation } from './conversation'
import { EmptyChat } from './empty-chat'
import type { SearchState } from './use-chat-search'
import {
  createMeasureRef,
  DEFAULT_COMPOSER_PAD_PX,
  readComposerPad,
  readScrollbarWidth,
  useElementMeasure,
} from './use-element-measure'

/** The conversation with the composer over its end; in an empty chat the composer is the middle. */
export function ChatColumn({ isVisible, search }: { isVisible: boolean; search: SearchState }) {
  const isEmpty = useIsEmpty()
  const [dropZone, setDropZone] = useState<HTMLElement | null>(null)
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [composerRef, composerPad] = useElementMeasure(readComposerPad, DEFAULT_COMPOSER_PAD_PX)
  const column = messageColumnClass(useChatWidth())
  const [scrollbar, setScrollbar] = useState(0)
  useEffect(() => createMeasureRef(readScrollbarWidth, setScrollbar)(scroller), [scroller])
  const { council: CouncilPanels, projectPicker: ChatProjectPicker } = CHAT_PANES

  return (
    <div ref={setDropZone} className={`chat-drop-zone${isEmpty ? ' chat-is-empty' : ''}`}>
      <FramePacer />
      {search.isOpen && (
        <ChatSearch container={scroller} focusNonce={search.focusNonce} onClose={search.close} />
      )}
      {isEmpty ? (
        <EmptyChat className={column} />
      ) : (
        <Conversation
          isVisible={isVisible}
          bottomPad={composerPad}
          columnClass={column}
          onScroller={setScroller}
        />
      )}
      {/* In one place for both, so that the composer keeps its focus when the first prompt is sent. */}
      <div ref={composerRef} className="chat-overlay" style={{ right: scrollbar }}>
        <div className={column}>
          <CouncilPanels />
          {!isEmpty && <JoinedTurnBanner />}
          <FormerModeNotice />
          <ChatHint />
          {!isEmpty && <AskUserCard />}
          <Composer dropZone={dropZone} />
          {isEmpty && <ChatProjectPicker />}
        </div>
      </div>
    </div>
  )
}

/** A session that has just begun stays empty while its history is read, which tells nothing new. */
function useIsEmpty(): boolean {
  const isBlank = useFrameState(
    ({ messages, isStreaming }) => messages.length === 0 && !isStreaming,
  )
  const isLoading = useFrameState((state) => state.sessionLoading)
  const session = useFrameState(
    ({ activeWorkspace, activeSessionRuntimeId }) =>
      activeSessionRuntimeId && `${activeWorkspace?.id} ${activeSessionRuntimeId}`,
  )
  const [begun, setBegun] = useState<string | null>(null)
  const nowBegun = isBlank ? (isLoading ? begun : session) : null
  if (nowBegun !== begun) setBegun(nowBegun)
  return isBlank && (!isLoading || (session !== null && session === begun))
}

function JoinedTurnBanner() {
  const { t } = useTranslation()
  const isJoined = useAppStore(
    (state) => state.reattachedMidTurn && state.extensionUiRequest === null,
  )
  const agent = useAppStore(selectAgentLabel)
  if (!isJoined) return null
  return (
    <div role="status" className="notice info chat-joined">
      <LoaderCircle className="spinning" size={14} />
      <span>
        {t('chat.reattached.stillWorking', { agent })}{' '}
        <span className="muted">{t('chat.reattached.responseWillAppear')}</span>
      </span>
    </div>
  )
}
