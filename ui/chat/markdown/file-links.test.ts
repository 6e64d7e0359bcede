/*
 * Checks how a path in inline code is recognised, matched to a search result and opened in the
 * preview. The first two tests call the plain functions, with the workspace put straight into the
 * store; the last one runs the whole way with faked answers for the search and the path lookup.
 */
import { expect, test } from 'vitest'
import type { Workspace } from '../../../shared/types/workspace'
import { useAppStore } from '../../store'
import { openStore } from '../../store/testing'
import { chooseFile, looksLikeFilePath } from './file-links'

// `/work/application/a.ts` begins with the same letters as the workspace `/work/app` but lies in
// another folder, and `..` is refused even where the path starts inside.
test.each([
  ['docs/guide.md', true],
  ['./docs/guide.md', true],
  ['docs\\guide.md', true],
  ['guide.MD', true],
  ['/work/app/src/a.ts', true],
  ['/work/application/a.ts', false],
  ['/work/app/../secret.md', false],
  ['C:\\work\\a.ts', false],
  ['guide.md:12', false],
  ['guide.md,', false],
  ['(guide.md)', false],
  ['https://example.com/guide.md', false],
  ['my guide.md', false],
  ['README', false],
  ['.md', false],
  ['object.property', false],
])('%s is a link to a file: %s', (text, isLink) => {
  useAppStore.setState({ activeWorkspace: { path: '/work/app' } as Workspace })
  expect(looksLikeFilePath(text)).toBe(isLink)
})

test('the file with the nearest place is chosen, then the one with the name', () => {
  const files = ['a/index.ts', 'b/index.ts', 'x/b/index.ts', 'c/Guide.md'].map((relativePath) => ({
    name: relativePath.split('/').at(-1)!,
    path: `/work/${relativePath}`,
    relativePath,
  }))
  const chosen = (path: string) => chooseFile(path, files as never)?.relativePath
  expect(chosen('index.ts')).toBe('a/index.ts')
  expect(chosen('./b/index.ts')).toBe('b/index.ts')
  expect(chosen('x\\b\\index.ts')).toBe('x/b/index.ts')
  // No file has this place, so the name decides, without regard to case; `other.ts` below matches
  // nothing and gets the first result.
  expect(chosen('old/guide.md')).toBe('c/Guide.md')
  expect(chosen('other.ts')).toBe('a/index.ts')
})

test('a file opens by its place, also among more of its name than a search answers', async () => {
  // Exactly as many files as the search limit, which makes `findFile` look for the path on disk
  // before it chooses among the results.
  const files = Array.from({ length: 50 }, (_, index) => ({
    name: 'index.ts',
    path: `/project/a${index}/index.ts`,
    relativePath: `a${index}/index.ts`,
    matchType: 'filename' as const,
  }))
  const { get, set } = await openStore({
    'file:search': () => files,
    'system:path-kind': (path) => ({
      exists: path === '/project/z/index.ts',
      isDirectory: false,
    }),
  })
  const { openFileFromChat } = await import('./file-links')
  set({ chatSidePanel: 'history' })
  // This file is not among the results. Its root comes from the first of them:
  // `/project/a0/index.ts` without `a0/index.ts` is `/project/`.
  await openFileFromChat('./z/index.ts')
  expect(get().previewTarget?.path).toBe('/project/z/index.ts')
  expect(get().chatSidePanel).toBeNull()
  // The lookup says that this one doesn't exist, so it is found by its place in the results.
  await openFileFromChat('a7/index.ts')
  expect(get().previewTarget?.path).toBe('/project/a7/index.ts')
  await openFileFromChat('/project/src/a.ts')
  expect(get().previewTarget).toMatchObject({ name: 'a.ts', relativePath: 'src/a.ts' })
})
