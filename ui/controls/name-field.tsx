import { type KeyboardEvent, useEffect, useRef } from 'react'
import { isImeComposing } from '../shortcuts'
import { useComposerFocusAfter } from './composer-focus'

/** A name being changed in its place: Enter and leaving the field save it, Escape doesn't. */
export function NameField({
  name,
  placeholder,
  required = false,
  maxLength,
  onSave,
  onCancel,
}: {
  name: string
  placeholder: string
  /** Stays open as long as it is blank. */
  required?: boolean
  maxLength?: number
  onSave: (name: string) => void
  onCancel: () => void
}) {
  const isDone = useRef(false)
  const field = useRef<HTMLInputElement>(null)
  useComposerFocusAfter(field)
  useEffect(() => {
    field.current?.focus()
    field.current?.select()
  }, [])

  function finish({ value }: HTMLInputElement) {
    const newName = value.trim()
    if (isDone.current || (required && !newName)) return
    isDone.current = true
    if (newName) onSave(newName)
    else onCancel()
  }

  /** Its menu gives the focus back, unless the user has clicked something else by then. */
  function leaveFor(next: EventTarget | null) {
    const isMenu = next instanceof Element && next.closest('.context-menu')
    if (field.current && next !== field.current && !isMenu) finish(field.current)
  }
  useEffect(() => {
    const onFocus = ({ target }: FocusEvent) => leaveFor(target)
    document.addEventListener('focusin', onFocus)
    return () => document.removeEventListener('focusin', onFocus)
  })

  function handleKey(event: KeyboardEvent<HTMLInputElement>) {
    if (isImeComposing(event.nativeEvent)) return
    if (event.key === 'Enter') {
      event.preventDefault()
      finish(event.currentTarget)
    } else if (event.key === 'Escape') {
      event.preventDefault()
      isDone.current = true
      onCancel()
    }
  }

  return (
    <input
      ref={field}
      className="name-field"
      defaultValue={name}
      maxLength={maxLength}
      placeholder={placeholder}
      aria-label={placeholder}
      onKeyDown={handleKey}
      onBlur={({ relatedTarget }) => leaveFor(relatedTarget)}
    />
  )
}
