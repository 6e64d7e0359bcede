import { renderToStaticMarkup } from 'react-dom/server'
import { beforeAll, expect, test } from 'vitest'
import { I18nProvider } from '../../i18n'
import { typesetter } from './formula'
import { MarkdownRenderer } from './markdown-renderer'

beforeAll(async () => void (await typesetter.load()))

const draw = (content: string) =>
  renderToStaticMarkup(
    <I18nProvider>
      <MarkdownRenderer content={content} />
    </I18nProvider>,
  )

const visibleText = (html: string) => html.replace(/<annotation.*?<\/annotation>|<[^>]*>/g, '')

test.each([
  ['$$\nx^2\n$$'],
  ['$$$\nx^2\n$$$'],
  ['> $$\n> x^2\n> $$'],
  ['$$x^2$$'],
  ['- $$x^2$$'],
  ['> $$x^2$$.'],
  ['$$ x^2 +\ny^2 $$'],
  ['$$\nx^2 $$ and more'],
  ['\\[\na +\nb\n\\]'],
  ['```math\nx\n```'],
])('%j shows a formula of its own', (text) => {
  expect(draw(text)).toContain('katex-display')
})

test('math in a line stays in it', () => {
  const html = draw('Energy: \\(E=mc^2\\).')
  expect(html).toContain('class="katex"')
  expect(html).not.toContain('katex-display')
})

test.each([
  ['Area: $$x^2$$ here', 'Area: $$x^2$$ here'],
  ['Costs $$5 and $$10', 'Costs $$5 and $$10'],
  ['$$ note\nmore text', '$$ note\nmore text'],
  ['$$\nx^2 +', '$$\nx^2 +'],
  ['\\(a\nb\\)', '(a\nb)'],
  ['$x$', '$x$'],
])('%j shows as text', (text, shown) => {
  expect(visibleText(draw(text))).toBe(shown)
})

test.each([
  ['<img src=x onerror=alert(1)>', 'onerror=alert(1)&gt;'],
  ['a <b>word</b>', 'a &lt;b&gt;word&lt;/b&gt;'],
  ['<p>a</p>\n\n<p>b</p>', '&lt;p&gt;a&lt;/p&gt;</p><p '],
  ['[a](javascript:alert(1))', '<a>a</a>'],
  ['![a](javascript:alert(1))', '<a>a</a>'],
  ['![a](//example.com/a.png)', '<a>a</a>'],
  ['\\(\\href{javascript:alert(1)}{x}\\)', 'katex'],
  ['```svg\n<svg onload="alert(1)"></svg>\n```', 'src="data:image/svg+xml;utf8,%3Csvg%20onload'],
])('%j does nothing', (text, shown) => {
  const html = draw(text)
  expect(html).toContain(shown)
  expect(html).not.toMatch(/<[^>]*\s(?:onerror|onload)=|(?:href|src)="javascript:|<b>/)
})

test('only a whole SVG document is drawn as an image', () => {
  const svg = '<svg width="1"></svg>'
  expect(draw(`\`\`\`\n<?xml version="1.0"?>\n${svg}\n\`\`\``)).toContain('Rendered SVG')
  expect(draw(`\`\`\`\n${svg} and more\n\`\`\``)).not.toContain('Rendered SVG')
  expect(draw('```\n<svgx></svg>\n```')).not.toContain('Rendered SVG')
})

test('the box of a task has its text for a name', () => {
  const html = draw('- [x] **sow** seeds\n  - [ ] water\n\n- [ ] reap')
  expect([...html.matchAll(/aria-label="(.*?)"/g)].map(([, name]) => name)).toEqual([
    'sow seeds',
    'water',
    'reap',
  ])
})

test('footnotes and links by name find their ends across blocks', () => {
  const html = draw(
    'See [here] and there[^1].\n\nMore\n\n[here]: https://example.com\n\n[^1]: Note',
  )
  expect(html).toContain('<a href="https://example.com">here</a>')
  expect(html).toContain('Note')
})

test.each([
  ['耗时5~10秒，重试3~5次', '<p>耗时5~10秒，重试3~5次</p>'],
  ['a ~~word~~', '<p>a <del>word</del></p>'],
  ['**注意：**请', '<p><strong>注意：</strong>请</p>'],
  [
    '见https://a.example/页，或 https://b.example（二）；https://c.example。完',
    '<p>见<a href="https://a.example/%E9%A1%B5">https://a.example/页</a>，或 ' +
      '<a href="https://b.example">https://b.example</a>（二）；' +
      '<a href="https://c.example">https://c.example</a>。完</p>',
  ],
  ['www.a.example，www.b.example', '<a href="http://www.b.example">www.b.example</a></p>'],
  ['[https://a.example，b](https://a.example)', '>https://a.example，b</a>'],
])('%j reads as its writer means it', (text, shown) => {
  expect(draw(text)).toContain(shown)
})

test.each([
  [
    'macros that expand',
    `\\def\\a{${'x'.repeat(100)}}\\def\\b{${'\\a'.repeat(9)}}${'\\b'.repeat(50)}`,
  ],
  ['a formula of many pages', '\\frac{a}{b}+'.repeat(2500)],
])('%s show as their TeX', (_, tex) => {
  const html = draw(`$$\n${tex}\n$$`)
  expect(html).toContain('katex-error')
  expect(html.length).toBeLessThan(2 * tex.length + 1000)
})

test('a text of many screens is drawn at its ends first', () => {
  const html = draw(Array.from({ length: 1000 }, (_, n) => `line ${n}`).join('\n\n'))
  expect(html).toContain('>line 0<')
  expect(html).toContain('>line 999<')
  expect(html.match(/>line /g)!.length).toBeLessThan(200)
})
