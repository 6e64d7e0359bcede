import { CornerDownLeft, Paperclip, Search, SendHorizontal, Square, StickyNote } from 'lucide-react'
import { messageOf } from '../../../shared/values'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { shownTeam } from '../../store/agent/teams'
import { CouncilButton } from '../council/council-button'
import { VoiceMicButton } from '../voice/mic-button'
import type { VoiceDictation } from '../voice/use-voice-dictation'
import { pickedFile, SUPPORTED_IMAGE_EXTENSIONS } from './attachments/sources'
import { ModelSelector } from './pickers/model-selector'
import { ComposerPermissionMenu } from './pickers/permission-menu'
import { TeamSelector } from './pickers/team-selector'
import { ThinkingLevelSelector } from './pickers/thinking-level-selector'

export function ComposerToolbar({
  isAgentDown,
  onAskCouncil,
  dictation,
  onSend,
  onStop,
}: {
  isAgentDown: boolean
  onAskCouncil: () => void
  dictation: VoiceDictation
  onSend: () => void
  onStop: () => void
}) {
  const { t } = useTranslation()
  const isStreaming = useAppStore((state) => state.isStreaming)
  const hasFailed = useAppStore((state) => state.vellStatus === 'error')
  const teamState = useAppStore((state) => shownTeam(state)?.state)
  const isReading = useAppStore((state) => state.attachmentReads > 0)
  const isModelPickerOpen = useAppStore((state) => state.modelPickerOpen)
  const permissionMode = useAppStore((state) => state.settings?.permissionMode)
  const {
    attachFiles,
    setAttachmentError,
    setNotePickerOpen,
    setPermissionMode,
    toggleFileSearch,
  } = useAppStore.getState()

  async function pickFiles() {
    setAttachmentError(null)
    try {
      const paths = await window.vellDesktop.system.openAttachmentDialog({
        title: t('common.attachFile'),
        filters: [
          { name: t('chat.attach.imagesFilter'), extensions: SUPPORTED_IMAGE_EXTENSIONS },
          { name: t('chat.attach.allFilesFilter'), extensions: ['*'] },
        ],
      })
      if (paths.length > 0) await attachFiles(paths.map(pickedFile))
    } catch (error) {
      setAttachmentError(messageOf(error) || t('chat.attach.attachFailed'))
    }
  }

  return (
    <div className="composer-toolbar">
      <ComposerPermissionMenu value={permissionMode} onChange={setPermissionMode} />
      <IconButton title={t('common.attachFile')} onClick={pickFiles}>
        <Paperclip />
      </IconButton>
      <VoiceMicButton dictation={dictation} disabled={isAgentDown} />
      <IconButton
        title={t('chat.insertNote.titleWithShortcut')}
        label={t('chat.insertNote.ariaLabel')}
        onClick={() => setNotePickerOpen(true)}
      >
        <StickyNote />
      </IconButton>
      <IconButton
        title={t('chat.searchWorkspace.titleWithShortcut')}
        label={t('chat.searchWorkspace.ariaLabel')}
        onClick={toggleFileSearch}
      >
        <Search />
      </IconButton>
      <CouncilButton isAgentDown={isAgentDown} onAsk={onAskCouncil} />
      <div className="composer-toolbar-end">
        <TeamSelector disabled={isAgentDown} />
        {/* Opening the list may start the agent, and it stays open meanwhile. */}
        {(!isAgentDown || isModelPickerOpen) && (
          <div className="composer-models">
            <ModelSelector compact />
            <ThinkingLevelSelector />
          </div>
        )}
        {/* Two elements, not one that changes: a double click would send and stop at once. */}
        {isStreaming ? (
          <button
            key="stop"
            type="button"
            className="composer-action"
            title={t('chat.stopButton.titleWithShortcut')}
            aria-label={t('chat.stopButton.ariaLabel')}
            onClick={onStop}
          >
            <Square fill="currentColor" />
          </button>
        ) : (
          <button
            key="send"
            type="button"
            className="primary composer-action"
            title={t(teamState ? 'team.active.dispatch' : 'chat.sendButton.titleWithShortcut')}
            aria-label={t(teamState ? 'team.active.dispatch' : 'chat.sendButton.ariaLabel')}
            disabled={hasFailed || isReading || teamState === 'starting'}
            onClick={onSend}
          >
            {teamState ? <SendHorizontal /> : <CornerDownLeft />}
          </button>
        )}
      </div>
    </div>
  )
}
