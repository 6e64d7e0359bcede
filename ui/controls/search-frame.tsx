import './search-frame.css'
import { Search } from 'lucide-react'
import type { ComponentProps, KeyboardEvent, ReactNode, RefObject } from 'react'
import { DialogOverlay } from './dialog'
import { keepTabInside, useModalFocus } from './modal-focus'

/** Near the top of the window, over any view: a field, and below it what it finds. */
export function SearchFrame({
  panel,
  label,
  placeholder,
  query,
  field,
  tools,
  children,
  onQueryChange,
  onKeyDown,
  onBackdrop,
}: {
  panel: RefObject<HTMLDivElement | null>
  label: string
  placeholder: string
  query: string
  /** What else the field is. */
  field?: ComponentProps<'input'>
  /** Buttons beside it. */
  tools?: ReactNode
  /** The results, and a line below them. */
  children: ReactNode
  onQueryChange: (query: string) => void
  onKeyDown?: (event: KeyboardEvent) => void
  onBackdrop: () => void
}) {
  useModalFocus(panel)
  return (
    <DialogOverlay atTop onBackdrop={onBackdrop}>
      <div
        ref={panel}
        className="search-frame"
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        onKeyDown={(event) => {
          onKeyDown?.(event)
          keepTabInside(event)
        }}
      >
        <div className="search-frame-field">
          <Search />
          <input
            type="text"
            data-autofocus
            aria-label={placeholder}
            placeholder={placeholder}
            autoComplete="off"
            spellCheck={false}
            value={query}
            onChange={(event) => onQueryChange(event.target.value)}
            {...field}
          />
          {tools}
        </div>
        {children}
      </div>
    </DialogOverlay>
  )
}
