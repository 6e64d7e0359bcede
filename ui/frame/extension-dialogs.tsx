import './extension-dialogs.css'
import { CircleQuestionMark, Eye } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ExtensionUiRequest } from '../../shared/types/agent'
import { DialogBox, DialogOverlay, LongText, PromptBody, splitPromptText } from '../controls/dialog'
import { wrapFor } from '../controls/long-lines'
import { MoreItems } from '../controls/more-items'
import { useTranslation } from '../i18n'
import { isImeComposing } from '../shortcuts'
import { useAppStore } from '../store'
import { keepAnswer, unsentAnswer } from '../store/agent/unsent-answers'
import { shownWorkspaceId } from '../store/prompts/composer'
import { NotifyToast } from './notify-toast'

/** By its place on the keyboard, whatever its layout. */
const DIALOG_TOGGLE_CODE = 'KeyO'
const DIALOG_TOGGLE_LABEL = 'Alt+O'

/** What an agent's extension asks; to hide the question is not to answer it. */
export function ExtensionUiDialog() {
  const request = useAppStore((state) => state.extensionUiRequest)
  const notification = useAppStore((state) => state.extensionNotify)
  const dismissNotification = useAppStore((state) => state.dismissExtensionNotify)
  const [hiddenId, setHiddenId] = useState<string | null>(null)
  const id = request?.id
  const isHidden = id !== undefined && id === hiddenId

  useEffect(() => {
    if (id === undefined) return
    // Ahead of the focused element; those who come later leave a handled key alone.
    const onKeyDown = (event: KeyboardEvent) => {
      if (isImeComposing(event) || !isDialogToggleKey(event)) return
      event.preventDefault()
      setHiddenId(isHidden ? null : id)
    }
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [id, isHidden])

  return (
    <>
      {notification && (
        <NotifyToast
          key={notification.id}
          notification={notification}
          onDismiss={dismissNotification}
        />
      )}
      {request && (
        <RequestDialog
          key={request.id}
          request={request}
          hidden={isHidden}
          onHide={() => setHiddenId(request.id)}
        />
      )}
      {isHidden && <HiddenPromptPill onShow={() => setHiddenId(null)} />}
    </>
  )
}

const isDialogToggleKey = (
  event: Pick<KeyboardEvent, 'code' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>,
): boolean =>
  event.code === DIALOG_TOGGLE_CODE &&
  event.altKey &&
  !event.ctrlKey &&
  !event.metaKey &&
  !event.shiftKey

function HiddenPromptPill({ onShow }: { onShow: () => void }) {
  const { t } = useTranslation()
  return (
    <button type="button" className="hidden-prompt-pill" onClick={onShow}>
      <Eye />
      {t('chat.extensionUi.waitingForAnswer')}
      <span className="small muted">
        {t('chat.extensionUi.showWithShortcut', { shortcut: DIALOG_TOGGLE_LABEL })}
      </span>
    </button>
  )
}

const FALLBACK_TITLES = {
  select: 'chat.extensionUi.selectFallbackTitle',
  confirm: 'common.confirm',
  input: 'chat.extensionUi.inputFallbackTitle',
  editor: 'chat.extensionUi.editFallbackTitle',
} as const

const FORMS = { select: SelectForm, confirm: ConfirmForm, input: InputForm, editor: EditorForm }

interface FormProps {
  request: ExtensionUiRequest
  onAnswer: (answer: { value?: string; confirmed?: boolean }) => void
  onCancel: () => void
}

function RequestDialog({
  request,
  hidden,
  onHide,
}: {
  request: ExtensionUiRequest
  hidden: boolean
  onHide: () => void
}) {
  const { t } = useTranslation()
  const respond = useAppStore((state) => state.respondExtensionUi)
  const dismiss = useAppStore((state) => state.dismissExtensionUi)
  const method = request.method as keyof typeof FORMS
  const Form = FORMS[method]
  return (
    <DialogOverlay hidden={hidden} onBackdrop={onHide}>
      <DialogBox
        prompt={request.title ?? t(FALLBACK_TITLES[method])}
        onCancel={dismiss}
        hide={{
          title: t('chat.extensionUi.hideForNowWithShortcut', { shortcut: DIALOG_TOGGLE_LABEL }),
          run: onHide,
        }}
        wide={method === 'editor'}
        hidden={hidden}
        unasked
      >
        <Form
          request={request}
          onAnswer={(answer) => respond(request.id, answer)}
          onCancel={dismiss}
        />
      </DialogBox>
    </DialogOverlay>
  )
}

/** An extension may offer all the files of a project. */
const OPTIONS_AT_ONCE = 500

function SelectForm({ request: { options = [] }, onAnswer }: FormProps) {
  const [most, setMost] = useState(OPTIONS_AT_ONCE)
  return (
    <div className="extension-options">
      {options.slice(0, most).map((option, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the options of a request never change
        <button key={place} type="button" onClick={() => onAnswer({ value: option })}>
          <CircleQuestionMark />
          <span>
            <LongText text={option} />
          </span>
        </button>
      ))}
      <MoreItems count={options.length - most} onShow={() => setMost(most + OPTIONS_AT_ONCE)} />
    </div>
  )
}

function ConfirmForm({ request: { message }, onAnswer }: FormProps) {
  const { t } = useTranslation()
  return (
    <>
      <PromptBody text={message} />
      <div className="dialog-actions">
        <button type="button" onClick={() => onAnswer({ confirmed: false })}>
          {t('common.cancel')}
        </button>
        <button type="button" className="primary" onClick={() => onAnswer({ confirmed: true })}>
          {t('common.confirm')}
        </button>
      </div>
    </>
  )
}

function InputForm({ request: { id, title, placeholder }, onAnswer, onCancel }: FormProps) {
  const { t } = useTranslation()
  const [value, setValue] = useState(() => unsentAnswer(id) ?? '')
  const submit = () => onAnswer({ value })
  return (
    <>
      <input
        type="text"
        data-autofocus
        aria-label={splitPromptText(title ?? t(FALLBACK_TITLES.input)).heading}
        placeholder={placeholder}
        value={value}
        onChange={({ target }) => {
          setValue(target.value)
          keepAnswer(id, { text: target.value, workspaceId: null })
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || isImeComposing(event.nativeEvent)) return
          event.preventDefault()
          submit()
        }}
      />
      <TextActions submitLabel={t('common.submit')} onSubmit={submit} onCancel={onCancel} />
    </>
  )
}

function EditorForm({ request: { id, title, prefill }, onAnswer, onCancel }: FormProps) {
  const { t } = useTranslation()
  const [value, setValue] = useState(() => unsentAnswer(id) ?? prefill ?? '')
  return (
    <>
      <textarea
        className="mono"
        rows={12}
        data-autofocus
        aria-label={splitPromptText(title ?? t(FALLBACK_TITLES.editor)).heading}
        value={value}
        wrap={wrapFor(value)}
        onChange={({ target }) => {
          setValue(target.value)
          const workspaceId = shownWorkspaceId(useAppStore.getState())
          keepAnswer(id, { text: target.value, workspaceId })
        }}
      />
      <TextActions
        submitLabel={t('common.save')}
        onSubmit={() => onAnswer({ value })}
        onCancel={onCancel}
      />
    </>
  )
}

function TextActions(props: { submitLabel: string; onSubmit: () => void; onCancel: () => void }) {
  const { t } = useTranslation()
  return (
    <div className="dialog-actions">
      <button type="button" onClick={props.onCancel}>
        {t('common.cancel')}
      </button>
      <button type="button" className="primary" onClick={props.onSubmit}>
        {props.submitLabel}
      </button>
    </div>
  )
}
