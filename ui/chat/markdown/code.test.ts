import highlighter from 'highlight.js/lib/common'
import { expect, test, vi } from 'vitest'
import { getCodeEditorLanguageName } from '../../controls/code-language'
import { getCodeEditorLanguageExtensions } from '../../features/files/editor-languages'
import { createGrowingHighlighter, highlightCodeToHtml } from './highlight-code'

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

test('what would take the highlighter half a minute stays plain', () => {
  const read = vi.spyOn(highlighter, 'highlight')
  for (const [lang, word] of Object.entries({ cs: 'let a\n', java: '$'.repeat(9000) })) {
    expect(highlightCodeToHtml(word.repeat(90_000 / word.length), lang)).toBeUndefined()
  }
  expect(read).not.toHaveBeenCalled()
  read.mockRestore()
})

test('code that grows is coloured as the whole is, without reading it again for each line', () => {
  const read = vi.spyOn(highlighter, 'highlight')
  const highlight = createGrowingHighlighter()
  const line = 'const value = await compute("text", 12) // why\n'
  let code = ''
  for (let count = 0; count < 600; count++) {
    code += line
    const html = highlight(code, 'ts')
    if (count % 97 === 0) expect(html).toBe(highlightCodeToHtml(code, 'ts'))
  }
  const characters = read.mock.calls.reduce((sum, [text]) => sum + text.length, 0)
  expect(characters / code.length).toBeLessThan(100)
})

test('a line of extreme length leaves code plain, also when it comes last', () => {
  const highlight = createGrowingHighlighter()
  const code = 'const a = 1\n'.repeat(2000)
  expect(highlight(code, 'ts')).toContain('<span')
  expect(highlight(`${code}${'a(b);'.repeat(1000)}`, 'ts')).toContain('<span')
  expect(highlight(`${code}${'a(b);'.repeat(2000)}`, 'ts')).toBeUndefined()
})
