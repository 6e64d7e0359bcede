const HIGHLIGHT_ALL = 'vell-search'
const HIGHLIGHT_CURRENT = 'vell-search-current'
const HIGHLIGHT_STYLE_ID = 'vell-search-highlight-styles'
// The same in every theme: a marker pen over the page.
const HIGHLIGHT_CSS = `
::highlight(${HIGHLIGHT_ALL}) { background-color: rgb(250 204 21 / 0.28); }
::highlight(${HIGHLIGHT_CURRENT}) { background-color: rgb(250 204 21 / 0.85); color: #1a1a1a; }
`

const highlightsSupported = (): boolean =>
  typeof Highlight !== 'undefined' && typeof CSS !== 'undefined' && 'highlights' in CSS

export function ensureHighlightStyles(): void {
  if (typeof document === 'undefined' || document.getElementById(HIGHLIGHT_STYLE_ID)) return
  const style = document.createElement('style')
  style.id = HIGHLIGHT_STYLE_ID
  style.textContent = HIGHLIGHT_CSS
  document.head.append(style)
}

export function applyHighlights(matches: Range[], current: number): void {
  if (!highlightsSupported()) return
  const chosen = matches[current]
  if (!chosen) {
    CSS.highlights.delete(HIGHLIGHT_ALL)
    CSS.highlights.delete(HIGHLIGHT_CURRENT)
    return
  }
  const currentHighlight = new Highlight(chosen)
  currentHighlight.priority = 1
  const all = new Highlight()
  for (const match of matches) all.add(match)
  CSS.highlights.set(HIGHLIGHT_ALL, all)
  CSS.highlights.set(HIGHLIGHT_CURRENT, currentHighlight)
}
