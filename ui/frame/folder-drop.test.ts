import { expect, test } from 'vitest'
import { eventually } from '../../test/eventually'
import { openStore, WORKSPACE } from '../store/testing'
import { droppedFolderCandidates } from './folder-drop'

type Kind = 'folder' | 'file' | 'unknown' | 'text'

const dropped = (...items: [path: string, kind: Kind][]) =>
  ({
    items: items.map(([path, kind]) => ({
      kind: kind === 'text' ? 'string' : 'file',
      webkitGetAsEntry: () => (kind === 'unknown' ? null : { isDirectory: kind === 'folder' }),
      getAsFile: () => ({ name: path }),
    })),
  }) as unknown as DataTransfer

test('folders come first, then what may be one', () => {
  const drop = dropped(['/?', 'unknown'], ['/a', 'folder'], ['/a.md', 'file'], ['x', 'text'])
  expect(droppedFolderCandidates(drop, ({ name }) => name)).toEqual(['/a', '/?'])
  expect(droppedFolderCandidates(drop, () => '')).toEqual([])
})

test('the first real folder opens; without one the chat says so', async () => {
  const { bridge, contents } = await openStore({
    'system:path-kind': (path) => {
      if (path === '/gone') throw new Error('Unreadable')
      return { exists: true, isDirectory: path === WORKSPACE.path }
    },
  })
  const { openFirstDroppedFolder } = await import('./folder-drop')
  await openFirstDroppedFolder(['/gone', '/a.md', WORKSPACE.path, '/never'])
  expect(bridge.callsTo('system:path-kind')).not.toContainEqual(['/never'])
  expect(contents()).toEqual([])
  await openFirstDroppedFolder(['/a.md'])
  await eventually(() => expect(contents()).toEqual([expect.stringContaining('/a.md')]))
})
