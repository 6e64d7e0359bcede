import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import type { FileChangeEvent } from '../../shared/types/files'
import { eventually } from '../../test/eventually'
import { watchFolderTree } from './folder-watch'

const OPTIONS = { depth: 5, settleMs: 5, pollMs: 2, isIgnored: () => false }

test('a project folder that goes and comes back, the same or another, is followed', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'watched-'))
  onTestFinished(() => rmSync(parent, { recursive: true, force: true }))
  const root = join(parent, 'project')
  mkdirSync(root)
  const seen = new Set<string>()
  const onChange = ({ relativePath }: FileChangeEvent) => void seen.add(relativePath)
  onTestFinished(watchFolderTree(root, { ...OPTIONS, onChange, onError: () => {} }))
  const touch = () => writeFileSync(join(root, 'file'), `${Math.random()}`)
  const sees = (path: string, change = () => {}) =>
    eventually(() => {
      change()
      expect(seen).toContain(path)
    })

  const comesBack = async (go: () => void, comeBack: () => void) => {
    await sees('file', touch)
    go()
    await sees('.')
    seen.clear()
    comeBack()
    await sees('.')
  }
  const away = join(parent, 'away')
  await comesBack(
    () => renameSync(root, away),
    () => renameSync(away, root),
  )
  await comesBack(
    () => rmSync(root, { recursive: true }),
    () => mkdirSync(root),
  )
  await sees('file', touch)
})

test('folders that go before the watch has reached them are followed when they come back', async () => {
  const root = mkdtempSync(join(tmpdir(), 'watched-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  for (let i = 0; i < 3000; i++)
    mkdirSync(join(root, 'big', `${i % 30}`, `${i}`), { recursive: true })
  const folders = Array.from({ length: 30 }, (_, i) => join(root, `${i}`))
  for (const folder of folders) mkdirSync(folder)

  const seen = new Set<string>()
  const stop = watchFolderTree(root, {
    ...OPTIONS,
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
