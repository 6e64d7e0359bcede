import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { followPreview, isPreviewOutdated } from './preview-files'

test('a preview is outdated once, by a newer file of its own that is complete', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'preview-'))
  const write = (name: string, secondsAgo: number) => {
    const path = join(folder, name)
    writeFileSync(path, name)
    const time = Date.now() / 1000 - secondsAgo
    utimesSync(path, time, time)
  }
  let note = followPreview(folder)
  const load = (name: string) => note(pathToFileURL(join(folder, name)).href)
  write('style.css', 90)
  await load('style.css')
  await load('missing.png')

  write('other.css', 60)
  rmSync(join(folder, 'style.css'))
  expect(await isPreviewOutdated()).toBe(false)
  write('style.css', 0)
  expect(await isPreviewOutdated()).toBe(false)
  write('style.css', 60)
  expect(await isPreviewOutdated()).toBe(true)
  expect(await isPreviewOutdated()).toBe(false)

  note = followPreview(folder)
  await load('missing.png')
  write('missing.png', 60)
  expect(await isPreviewOutdated()).toBe(true)
})
