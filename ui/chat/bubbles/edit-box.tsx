import { Send } from 'lucide-react'
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { wrapFor } from '../../controls/long-lines'
import { useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'

const EDIT_BOX_MIN_HEIGHT_PX = 40
const EDIT_BOX_MAX_HEIGHT_PX = 192

function fitEditBoxToContent(box: HTMLTextAreaElement): void {
  box.wrap = wrapFor(box.value)
  box.style.height = '0'
  const frame = box.offsetHeight - box.clientHeight
  const height = Math.max(EDIT_BOX_MIN_HEIGHT_PX, box.scrollHeight + frame)
  box.style.height = `${Math.min(EDIT_BOX_MAX_HEIGHT_PX, height)}px`
}

export function EditBox({
  text,
  onChange,
  onSave,
  onCancel,
}: {
  text: string
  onChange: (text: string) => void
  onSave: () => void
  onCancel: () => void
}) {
  const { t } = useTranslation()
  const frame = useRef<HTMLDivElement>(null)
  const box = useRef<HTMLTextAreaElement>(null)
  const [before] = useState(text)
  useComposerFocusAfter(frame)

  useLayoutEffect(() => {
    if (!box.current) return
    fitEditBoxToContent(box.current)
    box.current.focus()
    box.current.setSelectionRange(box.current.value.length, box.current.value.length)
  }, [])

  function handleKey(event: KeyboardEvent) {
    if (isImeComposing(event.nativeEvent)) return
    if (event.key === 'Escape') {
      // Neither does it stop the running turn, nor is a new text lost by it.
      event.preventDefault()
      if (text === before) onCancel()
      return
    }
    if (event.key !== 'Enter' || event.shiftKey) return
    event.preventDefault()
    event.stopPropagation()
    onSave()
  }

  return (
    <div ref={frame} className="chat-edit">
      <textarea
        ref={box}
        rows={1}
        value={text}
        aria-label={t('chat.message.editAndResend')}
        onChange={(event) => {
          onChange(event.target.value)
          fitEditBoxToContent(event.target)
        }}
        onKeyDown={handleKey}
      />
      <div className="chat-edit-buttons">
        <button type="button" className="quiet" onClick={onCancel}>
          {t('common.cancel')}
        </button>
        <button type="button" className="primary" onClick={onSave}>
          <Send />
          {t('common.send')}
        </button>
      </div>
    </div>
  )
}
