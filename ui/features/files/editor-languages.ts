import { cpp } from '@codemirror/lang-cpp'
import { css } from '@codemirror/lang-css'
import { go } from '@codemirror/lang-go'
import { html } from '@codemirror/lang-html'
import { java } from '@codemirror/lang-java'
import { javascript } from '@codemirror/lang-javascript'
import { json } from '@codemirror/lang-json'
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { php } from '@codemirror/lang-php'
import { python } from '@codemirror/lang-python'
import { rust } from '@codemirror/lang-rust'
import { sql } from '@codemirror/lang-sql'
import { xml } from '@codemirror/lang-xml'
import { yaml } from '@codemirror/lang-yaml'
import type { LanguageSupport } from '@codemirror/language'
import {
  type CodeLanguage,
  getCodeEditorLanguageName,
  getExtension,
} from '../../controls/code-language'

const SUPPORT: Record<CodeLanguage, (extension: string) => LanguageSupport> = {
  typescript: (extension) => javascript({ typescript: true, jsx: extension === '.tsx' }),
  javascript: (extension) => javascript({ jsx: extension === '.jsx' }),
  json,
  markdown: () => markdown({ base: markdownLanguage }),
  html: () => html(),
  css,
  python,
  rust,
  go,
  java,
  php: () => php(),
  xml: () => xml(),
  sql: () => sql(),
  yaml,
  cpp,
}

export function getCodeEditorLanguageExtensions(filePath: string): LanguageSupport[] {
  const language = getCodeEditorLanguageName(filePath)
  return language === 'plain text' ? [] : [SUPPORT[language](getExtension(filePath))]
}
