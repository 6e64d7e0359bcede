export type ThemeKind = 'dark' | 'light'

export type SeedName = 'app' | 'surface' | 'text' | 'accent' | 'success' | 'warning' | 'error'

export type TokenName =
  | 'app'
  | 'surface'
  | 'surface-hover'
  | 'card'
  | 'elevated'
  | 'highlight'
  | 'highlight-strong'
  | 'primary'
  | 'secondary'
  | 'muted'
  | 'dim'
  | 'faint'
  | 'ghost'
  | 'inverse'
  | 'border'
  | 'border-strong'
  | 'border-strong-hover'
  | 'focus'
  | 'accent'
  | 'accent-hover'
  | 'accent-fg'
  | 'accent-bg'
  | 'success'
  | 'success-bg'
  | 'warning'
  | 'warning-bg'
  | 'error'
  | 'error-hover'
  | 'error-bg'
  | 'info'
  | 'info-bg'
  | 'special'
  | 'special-bg'
  | 'chat-column'
  | 'chat-column-border'
  | 'scrollbar'
  | 'scrollbar-hover'
  | 'md-code'
  | 'md-pre-bg'

export type SyntaxKey =
  | 'keyword'
  | 'string'
  | 'comment'
  | 'function'
  | 'type'
  | 'number'
  | 'operator'
  | 'property'
  | 'tag'
  | 'variable'
  | 'constant'
  | 'heading'
  | 'link'
  | 'list'
  | 'quote'
  | 'meta'
  | 'mark'
  | 'invalid'
  | 'active-line-bg'
  | 'selection-bg'
  | 'selection-match-bg'

export interface ThemeFile {
  $schema: 'vell-theme/v1'
  name: string
  kind: ThemeKind
  author?: string
  description?: string
  seeds: Record<SeedName, string>
  overrides?: Partial<Record<TokenName, string>>
  syntax?: Partial<Record<SyntaxKey, string>>
}

export interface ThemeEntry {
  id: string
  file: ThemeFile
}

export interface ThemeList {
  themes: ThemeEntry[]
  warnings: string[]
}

export interface GalleryTheme {
  name: string
  kind: ThemeKind
  url: string
  theme?: ThemeFile
  author?: string
  description?: string
  screenshotUrl?: string
}
