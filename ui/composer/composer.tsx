import { useState } from 'react'
import { useTranslation } from '../i18n'
import { isImeComposing } from '../shortcuts'
import { useAppStore } from '../store'

/** Where prompts are written. Files dropped on `dropZone` are for it. */
export function Composer(_: { dropZone: HTMLElement | null }) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  return (
    <textarea
      rows={2}
      style={{ width: '100%' }}
      value={text}
      aria-label={t('chat.sendButton.ariaLabel')}
      onChange={({ target }) => setText(target.value)}
      onKeyDown={(event) => {
        if (isImeComposing(event.nativeEvent) || event.defaultPrevented) return
        const { sendPrompt, abort, isStreaming } = useAppStore.getState()
        if (event.key === 'Escape' && isStreaming) void abort()
        if (event.key !== 'Enter' || event.shiftKey || !text.trim()) return
        event.preventDefault()
        setText('')
        void sendPrompt(text)
      }}
    />
  )
}
