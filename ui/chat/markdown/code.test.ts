import { expect, test } from 'vitest'
import { getCodeEditorLanguageExtensions } from '../../files/editor-languages'
import { getCodeEditorLanguageName } from './code-language'
import { highlightCodeToHtml } from './highlight-code'

test.each([
  ['src/App.TSX', 'typescript'],
  ['a/b.svg', 'xml'],
  ['x.cs', 'cpp'],
  ['notes.txt', 'plain text'],
  ['dir.ts/README', 'plain text'],
])('%s is %s', (path, language) => {
  expect(getCodeEditorLanguageName(path)).toBe(language)
  expect(getCodeEditorLanguageExtensions(path)).toHaveLength(language === 'plain text' ? 0 : 1)
})

test('every line of coloured code is markup of its own', () => {
  const code = 'const a = `<one>\n$' + '{b}\ntwo`\n/* three\nfour */'
  const lines = highlightCodeToHtml(code, 'ts')?.split('\n') ?? []
  expect(lines).toHaveLength(5)
  for (const line of lines) {
    expect(line.match(/<span/g)?.length).toBe(line.match(/<\/span>/g)?.length)
  }
  expect(lines[0]).toContain('&lt;one&gt;')
  expect(highlightCodeToHtml(code, 'no such language')).toBeUndefined()
})
