import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { changeExcerpt } from './change-excerpt'

test('a question shows the first lines of what changes, and nothing that stays', () => {
  const cwd = mkdtempSync(join(tmpdir(), 'excerpt-'))
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  writeFileSync(join(cwd, 'a.md'), 'title\nold\nend\n')
  const lines = (count: number) => Array.from({ length: count }, (_, line) => `${line}`).join('\n')
  const excerpt = (input: Record<string, unknown>) => changeExcerpt(input, cwd).split('\n')

  expect(excerpt({ path: 'a.md', content: 'title\nnew\nend\n' })).toEqual(['- old', '+ new'])
  expect(excerpt({ path: 'b.md', content: 'one\n' })).toEqual(['+ one'])
  expect(excerpt({ path: 'a.md', edits: [{ old_string: 'a\nb', new_string: 'a\nc' }] })).toEqual([
    '- b',
    '+ c',
  ])
  expect(excerpt({ oldText: lines(99), newText: 'x'.repeat(999) })).toHaveLength(10)
  expect(excerpt({ command: 'ls' })).toEqual([''])
})
