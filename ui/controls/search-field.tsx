import './search-field.css'
import { Search } from 'lucide-react'

export function SearchField({
  placeholder,
  query,
  onQuery,
  autoFocus = false,
}: {
  placeholder: string
  query: string
  onQuery: (query: string) => void
  /** In a dialog, which gives the focus. */
  autoFocus?: boolean
}) {
  return (
    <div className="search-field">
      <Search />
      <input
        type="search"
        data-autofocus={autoFocus || undefined}
        spellCheck={false}
        aria-label={placeholder}
        placeholder={placeholder}
        value={query}
        onChange={(event) => onQuery(event.target.value)}
      />
    </div>
  )
}
