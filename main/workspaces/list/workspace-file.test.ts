import { mkdir, mkdtemp, readdir, readFile, rmdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { Workspace } from '../../../shared/types/workspace'
import { openWorkspaceFile } from './workspace-file'

let dir: string
let path: string
beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'workspace-file-'))
  path = join(dir, 'workspaces.json')
})

const named = (name: string) => ({ id: `ws-${name}`, name, path: `/${name}` }) as Workspace
const listOf = (...names: string[]) =>
  JSON.stringify({ workspaces: names.map(named), activeWorkspaceId: 'ws-a' })
const load = () => openWorkspaceFile(path).read()
const loadedNames = async () => (await load())?.workspaces.map(({ name }) => name)

test.each([
  ['a damaged list gives way to the backup', '{"workspaces": [{"id"', ['a']],
  [
    'a partly damaged list keeps its good entries',
    JSON.stringify({ workspaces: [named('b'), 7] }),
    ['b'],
  ],
])('%s and is never overwritten', async (_, damaged, names) => {
  const file = openWorkspaceFile(path)
  await file.write(listOf('a'))
  await file.write(listOf('a', 'b'))
  await writeFile(path, damaged)
  expect(await loadedNames()).toEqual(names)

  await file.write(listOf('a', 'c'))
  expect(await loadedNames()).toEqual(['a', 'c'])
  const aside = (await readdir(dir)).find((name) => name.includes('damaged'))
  expect(await readFile(join(dir, aside ?? ''), 'utf8')).toBe(damaged)
  expect(await readFile(`${path}.bak`, 'utf8')).toContain('"a"')
})

test.each([['[]'], ['{"workspaces": {}}'], ['null']])(
  '%s is no list of workspaces',
  async (content) => {
    await writeFile(path, content)
    expect(await load()).toBeUndefined()
  },
)

test('records of older versions become folders, other elements are passed over', async () => {
  const place = { id: 'ws-1', path: '/x' }
  const task = { setId: 's', setName: 's', repos: [null] }
  const odd = [7, null, { ...place, kind: [] }, { ...place, kind: 'repoSet', linkedTask: task }]
  await writeFile(path, JSON.stringify({ workspaces: [...odd, { ...place, name: {} }] }))
  expect((await load())?.workspaces).toEqual([
    { id: 'ws-1', name: 'x', path: '/x', kind: 'folder' },
  ])
})

test('of saves that come together the last one counts, and a failed one holds up none', async () => {
  const file = openWorkspaceFile(path)
  await mkdir(path)
  await expect(file.write(listOf('lost'))).rejects.toThrow()
  await rmdir(path)
  await Promise.all(['a', 'b', 'c'].map((name) => file.write(listOf(name))))
  expect(await loadedNames()).toEqual(['c'])
})
