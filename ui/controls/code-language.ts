import { baseName } from '../../shared/paths'

const EXTENSIONS = {
  typescript: ['.ts', '.tsx'],
  javascript: ['.js', '.jsx', '.mjs', '.cjs'],
  json: ['.json'],
  markdown: ['.md', '.mdx'],
  html: ['.html', '.htm'],
  css: ['.css', '.scss', '.less'],
  python: ['.py'],
  rust: ['.rs'],
  go: ['.go'],
  java: ['.java'],
  php: ['.php'],
  xml: ['.xml', '.svg'],
  sql: ['.sql'],
  yaml: ['.yaml', '.yml'],
  cpp: ['.c', '.cc', '.cpp', '.cxx', '.h', '.hpp', '.cs'],
}

export type CodeLanguage = keyof typeof EXTENSIONS

const LANGUAGES = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, extensions]) =>
    extensions.map((extension) => [extension, language as CodeLanguage] as const),
  ),
)

/** In lower case, with its dot; empty for a name without one. */
export function getExtension(path: string): string {
  const name = baseName(path)
  const dot = name.lastIndexOf('.')
  return dot < 0 ? '' : name.slice(dot).toLowerCase()
}

export function getCodeEditorLanguageName(filePath: string): CodeLanguage | 'plain text' {
  return LANGUAGES.get(getExtension(filePath)) ?? 'plain text'
}
