import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../test/eventually'
import { watchFolderTree } from './folder-watch'

test('folders that go before the watch has reached them are followed when they come back', async () => {
  const root = mkdtempSync(join(tmpdir(), 'watched-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  for (let i = 0; i < 3000; i++)
    mkdirSync(join(root, 'big', `${i % 30}`, `${i}`), { recursive: true })
  const folders = Array.from({ length: 30 }, (_, i) => join(root, `${i}`))
  for (const folder of folders) mkdirSync(folder)

  const seen = new Set<string>()
  const stop = watchFolderTree(root, {
    depth: 5,
    settleMs: 5,
    pollMs: 2,
    isIgnored: () => false,
    onChange: ({ relativePath }) => seen.add(relativePath),
    onError: (error) => expect.unreachable(error.message),
  })
  onTestFinished(stop)
  await sleep(2)
  for (const folder of folders) rmSync(folder, { recursive: true })
  await sleep(500)
  for (const folder of folders) mkdirSync(folder)
  await eventually(() => {
    for (const folder of folders) writeFileSync(join(folder, 'file'), `${Math.random()}`)
    for (const folder of folders) expect(seen).toContain(relative(root, join(folder, 'file')))
  })
})
