import './search-field.css'
import { Search } from 'lucide-react'
import { isImeComposing } from '../shortcuts'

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
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || !query) return
          // Left to the page, it would stop the agent; left to the browser, it would empty the field
          // together with a composition that it only cancels.
          event.preventDefault()
          if (!isImeComposing(event.nativeEvent)) onQuery('')
        }}
      />
    </div>
  )
}
