import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { PromptBody } from './dialog'

test('no name or command in a question looks like another', () => {
  const html = renderToStaticMarkup(
    <PromptBody text={'Open a\u202egnp.exe?\n```\nls \u2066x\n```'} />,
  )
  expect(html).toContain('a\\u202egnp.exe')
  expect(html).toContain('ls \\u2066x')
})
