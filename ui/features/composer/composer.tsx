import './composer.css'
import { Paperclip } from 'lucide-react'
import { type ClipboardEvent, type KeyboardEvent, useRef } from 'react'
import type { ComposerAttachment } from '../../../shared/types/files'
import { wrapFor } from '../../controls/long-lines'
import { useTranslation } from '../../i18n'
import { composePrompt, EMPTY_COMPOSER_DRAFT } from '../../model/prompts/compose-prompt'
import { isImeComposing, isLetterKey } from '../../shortcuts'
import { useAppStore } from '../../store'
import { shownTeam } from '../../store/agent/teams'
import { selectAgentLabel } from '../../store/labels'
import { composerWorkspaceId } from '../../store/prompts/composer'
import { isSessionOnItsWay, type QueuedPrompt } from '../../store/prompts/queued'
import { requestedSession } from '../../store/shown/navigation'
import { StartError } from '../status/start-error'
import { ComposerTeamTasks } from '../teams/chain/composer-team-tasks'
import { AttachmentChips } from './attachments/attachment-chips'
import { AttachmentNotices } from './attachments/attachment-notices'
import { droppedFile, pastedImage } from './attachments/sources'
import { useFileDrop } from './attachments/use-file-drop'
import { useMentions } from './popups/use-mentions'
import { useSlashCommands } from './popups/use-slash-commands'
import { ComposerStatusBar } from './strips/composer-status-bar'
import { SubagentProgress } from './strips/subagent-progress'
import { TeamError } from './strips/team-error'
import { WaitingPrompts } from './strips/waiting-prompts'
import { handToTeam } from './team/hand-to-team'
import { showText, typeText } from './text/edit-field'
import { useDictation } from './text/use-dictation'
import { useDraft } from './text/use-draft'
import { useFocusRequests } from './text/use-focus-requests'
import { usePendingInsert } from './text/use-pending-insert'
import { ComposerToolbar } from './toolbar'
import { useStopKey } from './use-stop-key'

const NO_ATTACHMENTS: ComposerAttachment[] = []

/** Stops the turn, and the team that works for it. */
function stopTurn(): void {
  const state = useAppStore.getState()
  void state.abort()
  const team = shownTeam(state)
  if (team) void state.stopTeam(team.runtimeId)
}

/** The team that prompts are for: none while another session is about to be shown. */
function teamInCharge() {
  const state = useAppStore.getState()
  const isLeaving = state.awaitedWorkspaceId !== null || requestedSession() !== null
  return isLeaving ? undefined : shownTeam(state)
}

/** Where prompts are written. Files dropped on `dropZone` are for it. */
export function Composer({ dropZone }: { dropZone: HTMLElement | null }) {
  const { t } = useTranslation()
  const field = useRef<HTMLTextAreaElement>(null)
  /** The leaders that are being given a prompt. */
  const handingOver = useRef(new Set<string>())
  const isStreaming = useAppStore((state) => state.isStreaming)
  const isAgentDown = useAppStore(
    ({ vellStatus }) => vellStatus === 'starting' || vellStatus === 'error',
  )
  const agent = useAppStore(selectAgentLabel)
  const workspaceId = useAppStore(composerWorkspaceId)
  const attachments = useAppStore(
    (state) => state.composerDrafts[workspaceId]?.attachments ?? NO_ATTACHMENTS,
  )
  const { attachFiles, removeAttachment } = useAppStore.getState()

  const slash = useSlashCommands(field, reset)
  const mentions = useMentions(field)
  const openList = [mentions.list, slash.list].find(({ isOpen }) => isOpen)
  const draft = useDraft(field, closePopups)
  const dictation = useDictation(field, () => {
    draft.endRecall()
    closePopups()
  })
  useFocusRequests(field)
  usePendingInsert(field, closePopups)
  useStopKey(stopTurn)
  const isDropTarget = useFileDrop(dropZone, (files) => {
    void attachFiles(files.map(droppedFile))
  })

  function closePopups() {
    slash.close()
    mentions.close()
  }

  function reset() {
    dictation.letTextGo()
    if (field.current) showText(field.current, '')
    draft.endRecall()
    closePopups()
  }

  /** Empties the field for a prompt on its way; null when there is nothing to send yet. */
  function takeText() {
    const { attachmentReads, vellStatus, recordPrompt } = useAppStore.getState()
    const text = field.current?.value.trim()
    if (!text || attachmentReads > 0 || vellStatus === 'error') return null
    recordPrompt(text)
    reset()
    return text
  }

  function takePrompt() {
    const state = useAppStore.getState()
    const { composerDrafts } = state
    const text = takeText()
    if (text === null) return null
    state.saveComposerDraft(workspaceId, EMPTY_COMPOSER_DRAFT)
    state.setAttachmentError(null)
    return { text, attachments: composerDrafts[workspaceId]?.attachments ?? NO_ATTACHMENTS }
  }

  /** True when a team is in charge. Attachments stay: only words are handed over. */
  function handOver(): boolean {
    const team = teamInCharge()
    if (!team) return false
    const { runtimeId } = team
    const isFree = team.state === 'active' && !handingOver.current.has(runtimeId)
    const text = isFree && takeText()
    if (text) {
      handingOver.current.add(runtimeId)
      useAppStore.getState().saveComposerText(workspaceId, '')
      void handToTeam(text, team).finally(() => {
        handingOver.current.delete(runtimeId)
      })
    }
    return true
  }

  function sendNow() {
    if (handOver()) return
    const state = useAppStore.getState()
    if (requestedSession() !== null || isSessionOnItsWay(state)) {
      queue()
      return
    }
    const prompt = takePrompt()
    if (!prompt) return
    const { message, options } = composePrompt(prompt.text, prompt.attachments)
    void state.sendPrompt(message, options)
  }

  function send() {
    if (handOver()) return
    if (useAppStore.getState().isStreaming) queue()
    else sendNow()
  }

  function queue() {
    const prompt = takePrompt()
    if (!prompt) return
    useAppStore.getState().queuePrompt(workspaceId, prompt.text, prompt.attachments)
  }

  /** Attachments stay: the council is given only words. */
  function askCouncil() {
    const { recordPrompt, runCouncil } = useAppStore.getState()
    const text = field.current?.value.trim()
    field.current?.focus()
    if (!text) return
    recordPrompt(text)
    reset()
    void runCouncil(text)
  }

  function editQueued({ id, text, attachments: queued }: QueuedPrompt) {
    const { removeQueuedPrompt, addAttachments } = useAppStore.getState()
    const before = draft.draftText()
    removeQueuedPrompt(workspaceId, id)
    addAttachments(workspaceId, queued)
    if (!field.current) return
    typeText(
      field.current,
      before.trim() ? `${text}\n${before}` : text,
      0,
      field.current.value.length,
    )
    field.current.setSelectionRange(text.length, text.length)
    closePopups()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isImeComposing(event.nativeEvent) || event.defaultPrevented) return
    if (event.ctrlKey && !event.shiftKey && !event.altKey && isLetterKey(event, 'p')) {
      event.preventDefault()
      void useAppStore.getState().cycleModel()
      return
    }
    const sends = event.key === 'Enter' && !event.shiftKey
    // A key held down since it chose something must not go on to send.
    if (sends && event.repeat) {
      event.preventDefault()
      return
    }
    // Before the lists: what is being read belongs to the prompt.
    if (sends && useAppStore.getState().attachmentReads > 0) {
      event.preventDefault()
      return
    }
    if (openList?.onKeyDown(event)) return
    if (sends) {
      event.preventDefault()
      if (event.ctrlKey || event.metaKey) sendNow()
      else send()
      return
    }
    const isPlain = !event.shiftKey && !event.altKey && !event.ctrlKey && !event.metaKey
    if (isPlain && !useAppStore.getState().commandPaletteOpen && draft.recallWithKey(event.key)) {
      event.preventDefault()
    }
  }

  function onPaste(event: ClipboardEvent) {
    const images = pastedImages(event.clipboardData)
    if (images.length === 0) return
    event.preventDefault()
    void attachFiles(images.map(pastedImage))
  }

  return (
    <div className="composer">
      <div className="composer-strips">
        <StartError onRetry={() => void useAppStore.getState().startVell()} />
        <AttachmentNotices />
        <TeamError />
        <ComposerStatusBar onStop={stopTurn} />
        <ComposerTeamTasks />
        <WaitingPrompts onEdit={editQueued} />
      </div>
      <SubagentProgress />
      <div className={`composer-box${isDropTarget ? ' composer-box-target' : ''}`}>
        {mentions.popup || slash.popup}
        <AttachmentChips
          attachments={attachments}
          onRemove={(path) => {
            removeAttachment(workspaceId, path)
            field.current?.focus()
          }}
        />
        <textarea
          ref={field}
          className="composer-text"
          rows={1}
          placeholder={
            isAgentDown
              ? t('chat.composer.placeholderNotRunning', { agent })
              : isStreaming
                ? t('chat.composer.placeholderQueue')
                : t('chat.composer.placeholderIdle', { agent })
          }
          aria-autocomplete="list"
          aria-controls={openList?.id}
          aria-activedescendant={openList?.optionId(openList.index)}
          onInput={({ currentTarget }) => {
            currentTarget.wrap = wrapFor(currentTarget.value)
            draft.endRecall()
            slash.follow(currentTarget.value)
            mentions.follow(currentTarget)
          }}
          onSelect={({ currentTarget }) => mentions.followCaret(currentTarget)}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          onBlur={closePopups}
        />
        <ComposerToolbar
          isAgentDown={isAgentDown}
          onAskCouncil={askCouncil}
          dictation={dictation}
          onSend={() => {
            send()
            field.current?.focus()
          }}
          onStop={() => {
            stopTurn()
            field.current?.focus()
          }}
        />
        {isDropTarget && (
          <div role="status" className="composer-drop-hint">
            <Paperclip />
            {t('chat.attach.dropHint')}
          </div>
        )}
      </div>
    </div>
  )
}

function pastedImages({ items, files }: DataTransfer): File[] {
  const isImage = ({ type }: { type: string }) => type.startsWith('image/')
  const images = [...items]
    .filter((item) => item.kind === 'file' && isImage(item))
    .flatMap((item) => item.getAsFile() ?? [])
  return images.length > 0 ? images : [...files].filter(isImage)
}
