/*
 * Lays out a search field with a listbox of options below it and a hint at the foot. It holds no
 * query or highlight of its own: the caller passes both in and gets typing, keys and closing back
 * through callbacks. The active option is known by its element id alone, so the caller's options
 * must carry the ids that activeId names.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { SearchFrame } from '../../controls/search-frame'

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
  useEffect(() => {
    // The focus never moves to an option, so the browser does not scroll to it by itself. With
    // nearest, an option already in full view causes no scrolling.
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: 'nearest' })
  }, [activeId])

  return (
    <SearchFrame
      panel={panel}
      label={label}
      placeholder={placeholder}
      query={query}
      field={{
        role: 'combobox',
        'aria-expanded': true,
        'aria-controls': listId,
        'aria-activedescendant': activeId,
      }}
      onQueryChange={onQueryChange}
      onKeyDown={onKeyDown}
      onBackdrop={onClose}
    >
      <div id={listId} className="search-frame-results" role="listbox" aria-label={label}>
        {children}
      </div>
      <p className="search-frame-footer muted small">{hint}</p>
    </SearchFrame>
  )
}
