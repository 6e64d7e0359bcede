import { expect, test } from 'vitest'
import type { FileTreeNode } from '../../../../shared/types/files'
import { parentIndex, statusLetter, treeRows } from './tree-rows'

const file = (relativePath: string): FileTreeNode => ({
  name: relativePath.split('/').at(-1)!,
  path: `/w/${relativePath}`,
  relativePath,
  type: 'file',
})
const folder = (relativePath: string, children: FileTreeNode[]): FileTreeNode => ({
  ...file(relativePath),
  type: 'directory',
  children,
})

test('the tree as lines: open at the top, closed below, and as the user has changed it', () => {
  const root = folder('', [
    folder('src', [folder('src/lib', [file('src/lib/b.ts')]), file('src/a.ts')]),
    file('constructor'),
  ])
  const changes = { 'src/a.ts': { index: 'M', worktree: 'M', isStaged: true } }
  const lines = (...toggled: string[]) =>
    treeRows(root, changes, new Set(toggled)).map(
      ({ node, depth, status }) => `${depth} ${node.relativePath}${status && ` ${status}`}`,
    )
  expect(lines()).toEqual(['0 src', '1 src/lib', '1 src/a.ts M', '0 constructor'])
  expect(lines('src')).toEqual(['0 src', '0 constructor'])
  const rows = treeRows(root, changes, new Set(['src/lib']))
  expect(rows.map((_, index) => parentIndex(rows, index))).toEqual([-1, 0, 1, 0, -1])
})

test.each([
  ['MM', 'M'],
  [' D', 'D'],
  ['??', '?'],
  ['UU', 'U'],
  ['AA', 'U'],
  ['DU', 'U'],
  ['AM', 'A'],
  ['R ', 'R'],
])('git status %j shows as %s', ([index, worktree], letter) => {
  const isStaged = index !== ' ' && index !== '?'
  expect(statusLetter({ index: index!, worktree: worktree!, isStaged })).toBe(letter)
})
