import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { Workspace } from '../../shared/types/workspace'
import { WorkspaceFile } from './workspace-file'

let dir: string
let path: string
beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'workspace-file-'))
  path = join(dir, 'workspaces.json')
})

const named = (name: string) => ({ id: `ws-${name}`, name, path: `/${name}` }) as Workspace
const fileOf = (...names: string[]) =>
  new WorkspaceFile(path, () => ({ workspaces: names.map(named), activeWorkspaceId: 'ws-a' }))
const loadedNames = async () => (await fileOf().load()).workspaces.map(({ name }) => name)

test('a damaged list gives way to the backup and is never overwritten', async () => {
  await fileOf('a').save()
  await fileOf('a', 'b').save()
  await writeFile(path, '{"workspaces": [{"id"')
  expect(await loadedNames()).toEqual(['a'])

  await fileOf('a', 'c').save()
  expect(await loadedNames()).toEqual(['a', 'c'])
  const aside = (await readdir(dir)).find((name) => name.includes('damaged'))
  expect(await readFile(join(dir, aside ?? ''), 'utf8')).toBe('{"workspaces": [{"id"')
  expect(await readFile(`${path}.bak`, 'utf8')).toContain('"a"')
})

test.each([['[]'], ['{"workspaces": {}}'], ['null']])(
  '%s is no list of workspaces',
  async (content) => {
    await writeFile(path, content)
    expect(await fileOf().load()).toEqual({ workspaces: [], activeWorkspaceId: null })
  },
)

test('records of older versions become folders, other elements are passed over', async () => {
  await writeFile(path, '{"workspaces": [7, null, {"id": "ws-1", "path": "/x"}]}')
  expect((await fileOf().load()).workspaces).toEqual([{ id: 'ws-1', path: '/x', kind: 'folder' }])
})

test('a list survives a kill in the middle of its saves', async () => {
  await fileOf('a', 'b', 'c').save()
  const script = join(import.meta.dirname, '../../test/fixtures/save-workspaces-forever.ts')
  for (let round = 0; round < 5; round++) {
    const child: ChildProcess = spawn(process.execPath, ['--import', 'tsx', script, path], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    await new Promise((resolve) => child.stdout?.once('data', resolve))
    await new Promise((resolve) => setTimeout(resolve, round * 7))
    const exited = new Promise((resolve) => child.once('exit', resolve))
    child.kill('SIGKILL')
    await exited
    expect((await loadedNames()).slice(0, 3)).toEqual(['a', 'b', 'c'])
  }
})
