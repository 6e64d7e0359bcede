import './notes.css'
import { type KeyboardEvent, useId, useMemo, useState } from 'react'
import { isPointerMovement } from '../../controls/pointer-movement'
import { useTranslation } from '../../i18n'
import { findNotes, notesOf } from '../../model/notes/find-notes'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'
import { SearchDialog } from '../palette/search-dialog'

/** Puts a saved note into the composer, from any view. */
export function NotePicker() {
  const isOpen = useAppStore((state) => state.notePickerOpen)
  return isOpen ? <Picker /> : null
}

function Picker() {
  const { t } = useTranslation()
  const notes = useAppStore((state) => state.notes)
  const workspaceId = useAppStore((state) => state.activeWorkspace?.id)
  const listId = useId()
  const [query, setQuery] = useState('')
  const [highlight, setHighlight] = useState(0)
  const ownNotes = useMemo(() => notesOf(notes, workspaceId), [notes, workspaceId])
  const found = useMemo(() => findNotes(ownNotes, query), [ownNotes, query])
  const activeIndex = Math.max(0, Math.min(highlight, found.length - 1))
  if (activeIndex !== highlight) setHighlight(activeIndex)
  const active = found[activeIndex]
  const optionId = (index: number) => `${listId}-${index}`
  const { insertPrompt, setNotePickerOpen, setCurrentView } = useAppStore.getState()
  const close = () => setNotePickerOpen(false)

  function onKeyDown(event: KeyboardEvent) {
    if (isImeComposing(event.nativeEvent)) return
    // The button in an empty list answers Enter itself.
    const isInField = event.target instanceof HTMLInputElement
    if (event.key === 'Escape') close()
    else if (event.key === 'ArrowDown') setHighlight(activeIndex + 1)
    else if (event.key === 'ArrowUp') setHighlight(activeIndex - 1)
    else if (event.key === 'Enter' && isInField) {
      if (active) insertPrompt(active.body)
    } else return
    event.preventDefault()
  }

  return (
    <SearchDialog
      label={t('chat.insertNote.ariaLabel')}
      placeholder={t('notes.picker.searchPlaceholder')}
      hint={t('notes.picker.navigationHint')}
      query={query}
      listId={listId}
      activeId={active && optionId(activeIndex)}
      onQueryChange={setQuery}
      onKeyDown={onKeyDown}
      onClose={close}
    >
      {ownNotes.length === 0 && (
        <div className="note-picker-empty muted">
          <p>{t('notes.picker.noSavedNotes')}</p>
          <p>{t('notes.picker.notComposeBox')}</p>
          <button
            type="button"
            onClick={() => {
              close()
              setCurrentView('notes')
            }}
          >
            {t('notes.picker.createNote')}
          </button>
        </div>
      )}
      {ownNotes.length > 0 && found.length === 0 && (
        <p className="note-picker-empty muted">{t('notes.picker.noMatchingNotes')}</p>
      )}
      {found.map(({ id, title, body }, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the keys
        // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus
        <div
          key={id}
          id={optionId(index)}
          role="option"
          aria-selected={index === activeIndex}
          className="result-row note-picker-row"
          onMouseDown={(event) => event.preventDefault()}
          onMouseMove={(event) => isPointerMovement(event) && setHighlight(index)}
          onClick={() => insertPrompt(body)}
        >
          <span className="truncate">{title}</span>
          <span className="truncate muted small">{body.split('\n', 1)[0]}</span>
        </div>
      ))}
    </SearchDialog>
  )
}
