import './search-dialog.css'
import { Search } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { DialogOverlay } from '../controls/dialog'
import { keepTabInside, useModalFocus } from '../controls/modal-focus'

/** A field over any view and what it finds; the focus stays in the field. */
export function SearchDialog({
  label,
  placeholder,
  hint,
  query,
  listId,
  activeId,
  onQueryChange,
  onKeyDown,
  onClose,
  children,
}: {
  label: string
  placeholder: string
  hint: string
  query: string
  listId: string
  /** Of the option that Enter takes. */
  activeId: string | undefined
  onQueryChange: (query: string) => void
  onKeyDown: (event: KeyboardEvent) => void
  onClose: () => void
  /** The options. */
  children: ReactNode
}) {
  const panel = useRef<HTMLDivElement>(null)
  useModalFocus(panel)
  useEffect(() => {
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: 'nearest' })
  }, [activeId])

  return (
    <DialogOverlay atTop onBackdrop={onClose}>
      <div
        ref={panel}
        className="palette"
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        onKeyDown={(event) => {
          onKeyDown(event)
          keepTabInside(event)
        }}
      >
        <div className="palette-field">
          <Search />
          <input
            type="text"
            data-autofocus
            role="combobox"
            aria-expanded="true"
            aria-controls={listId}
            aria-activedescendant={activeId}
            aria-label={placeholder}
            placeholder={placeholder}
            autoComplete="off"
            spellCheck={false}
            value={query}
            onChange={(event) => onQueryChange(event.target.value)}
          />
        </div>
        <div id={listId} className="palette-list" role="listbox" aria-label={label}>
          {children}
        </div>
        <p className="palette-hint muted">{hint}</p>
      </div>
    </DialogOverlay>
  )
}
