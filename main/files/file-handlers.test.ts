/*
 * Drives the file and git requests against real repositories in a sandbox. All tests share one
 * workspace manager and one set of approved paths, and run in order: the first needs a manager
 * that has no workspace yet, and each later one creates its own and makes it active.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { splitGitDiff } from '../../shared/git/diff'
import { gitSandbox } from '../../test/git'
import { request } from '../../test/requests'
import { openWorkspaces } from '../workspaces/testing'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { registerFileHandlers } from './file-handlers'

const { path, repo, write } = gitSandbox()
/**
 * The handlers keep this very set, so a path that is added later counts from the next request on.
 */
const approvedAttachmentPaths = new Set<string>()
let manager: WorkspaceManager

beforeAll(async () => {
  manager = await openWorkspaces(path('data'))
  registerFileHandlers({ workspaceManager: manager, approvedAttachmentPaths })
})
afterAll(() => manager.stopAll())

test('without a workspace the views are empty and the rest says why', async () => {
  expect(await request('git:status')).toEqual({})
  expect(await request('git:branch')).toBeNull()
  expect(await request('file:watch-demand', true)).toEqual({ watching: false })
  await request('file:watch-demand', false)
  await expect(request('file:read', 'a')).rejects.toThrow('No active workspace')
  // The type of the content is checked before a workspace is looked for, hence this message and
  // not the one above.
  await expect(request('file:write', 'a', 5 as never)).rejects.toThrow('content must be a string')
})

test('the page reads, writes and takes back changes of the active workspace', async () => {
  const folder = repo('app', { 'a.txt': 'old\n' })
  const { id } = await manager.createWorkspace('app', folder)
  manager.setActiveWorkspace(id)
  expect(await request('file:write', 'a.txt', 'new\n')).toEqual({ ok: true })
  expect(await request('git:status')).toEqual({
    'a.txt': { index: ' ', worktree: 'M', isStaged: false },
  })
  const patches = splitGitDiff(await request('file:diff'))
  await expect(request('file:discard-diff', { workspaceId: id, folder }, [])).rejects.toThrow(
    'non-empty string patches',
  )
  // The workspace is right but the folder is not, as when the page still shows another repository.
  // The file must stay changed until the next call.
  const elsewhere = { workspaceId: id, folder: `${folder}-2` }
  await expect(request('file:discard-diff', elsewhere, patches)).rejects.toThrow(
    'no longer current',
  )
  await request('file:discard-diff', { workspaceId: id, folder }, patches)
  expect(await request('file:read', join(folder, 'a.txt'))).toBe('old\n')
  expect((await request('file:tree', 1)).children).toHaveLength(1)
})

test('while somebody types only the last search goes on, and others beside it', async () => {
  const folder = repo('typed', { 'leaf.txt': 'leaf\n' })
  const { id } = await manager.createWorkspace('typed', folder)
  manager.setActiveWorkspace(id)
  for (const channel of ['file:search', 'file:search-content'] as const) {
    // All four start together. "leaf" comes from the same field as "le" and aborts it, which ends
    // as an empty list and not as an error. "lea" from another field, and "lea" without a field,
    // run to their end.
    const found = await Promise.all([
      request(channel, 'le', 'one field'),
      request(channel, 'lea', 'another'),
      request(channel, 'lea'),
      request(channel, 'leaf', 'one field'),
    ])
    expect(found.map((results) => results.length)).toEqual([0, 1, 1, 1])
  }
})

test('attachments are images or strict text, from the workspace or picked by the user', async () => {
  const folder = repo('attach', {})
  // The image is known by its ending in either case, whatever it holds; ".png" is a name without
  // an ending, so it is text. A lone 0xe9 is not valid UTF-8. The PDF is refused although its
  // bytes would decode.
  write(folder, {
    'photo.PNG': 'png',
    '.png': 'text',
    'bom.txt': '\ufefftext',
    'latin.txt': Buffer.from([0xe9]),
    'nul.txt': 'a\0',
    'a.pdf': '%PDF-1.7',
  })
  const secret = path('secret.txt')
  writeFileSync(secret, 'secret')
  // Its name lies inside the workspace and its target outside, so only resolving the link tells.
  symlinkSync(secret, join(folder, 'link.txt'))
  const { id } = await manager.createWorkspace('attach', folder)
  manager.setActiveWorkspace(id)
  const read = (name: string) => request('file:read-attachment', join(folder, name))
  expect(await read('photo.PNG')).toEqual({
    kind: 'image',
    name: 'photo.PNG',
    image: { type: 'image', mimeType: 'image/png', data: 'cG5n' },
  })
  expect(await read('.png')).toEqual({ kind: 'text', name: '.png', content: 'text' })
  expect(await read('bom.txt')).toMatchObject({ content: 'text' })
  for (const name of ['latin.txt', 'nul.txt', 'a.pdf']) {
    await expect(read(name)).rejects.toThrow('not a text file')
  }
  for (const name of ['link.txt', '../secret.txt']) {
    await expect(read(name)).rejects.toThrow('not permitted')
  }
  approvedAttachmentPaths.add(secret)
  // Refused just above; the path resolves to the one that was approved since.
  expect(await read('../secret.txt')).toMatchObject({ content: 'secret' })
})
