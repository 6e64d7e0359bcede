import './search-field.css'
import { Search } from 'lucide-react'

export function SearchField({
  placeholder,
  query,
  onQuery,
}: {
  placeholder: string
  query: string
  onQuery: (query: string) => void
}) {
  return (
    <div className="search-field">
      <Search />
      <input
        type="search"
        aria-label={placeholder}
        placeholder={placeholder}
        value={query}
        onChange={(event) => onQuery(event.target.value)}
      />
    </div>
  )
}
