import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { followPreview, isPreviewOutdated } from './preview-files'

let folder: string
let note: ReturnType<typeof followPreview>
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'preview-'))
  note = followPreview(folder)
})

function write(name: string, secondsAgo: number) {
  const path = join(folder, name)
  writeFileSync(path, name)
  const time = Date.now() / 1000 - secondsAgo
  utimesSync(path, time, time)
}
const load = (name: string, query = '') => note(pathToFileURL(join(folder, name)).href + query)

test('a preview is outdated once, by a newer file of its own that is complete', async () => {
  write('page.html', 90)
  write('style.css', 90)
  for (const name of ['page.html', 'style.css', 'missing.png']) await load(name)

  write('other.css', 60)
  rmSync(join(folder, 'style.css'))
  expect(await isPreviewOutdated()).toBe(false)
  write('style.css', 0)
  expect(await isPreviewOutdated()).toBe(false)
  write('style.css', 60)
  expect(await isPreviewOutdated()).toBe(true)
  expect(await isPreviewOutdated()).toBe(false)

  note = followPreview(folder)
  for (const name of ['page.html', 'missing.png']) await load(name)
  write('missing.png', 60)
  expect(await isPreviewOutdated()).toBe(true)
})

test('a preview is not loaded again while its page is gone', async () => {
  write('page.html', 90)
  for (const name of ['page.html', 'style.css']) await load(name)
  rmSync(join(folder, 'page.html'))
  write('style.css', 60)
  expect(await isPreviewOutdated()).toBe(false)
  write('page.html', 30)
  expect(await isPreviewOutdated()).toBe(true)
})

const later = (seconds: number) =>
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + seconds * 1000 })

test.each([
  ['?1798506000000', false],
  ['?id=7&_=1798506000000', false],
  ['?0.4370581923', false],
  ['?v=20261231235959', true],
  ['?v=1.0.12', true],
])('a file that the page loads as %s outdates the preview at once: %s', async (query, isAtOnce) => {
  onTestFinished(() => void vi.useRealTimers())
  write('page.html', 90)
  await load('page.html')
  await load('data.js', query)
  write('data.js', 60)
  expect(await isPreviewOutdated()).toBe(isAtOnce)
  later(25)
  expect(await isPreviewOutdated()).toBe(!isAtOnce)
})

test('a page that has loaded a file anew by itself may do so once a minute', async () => {
  onTestFinished(() => void vi.useRealTimers())
  write('page.html', 90)
  await load('page.html')
  for (let minute = 0; minute < 3; minute++) {
    await load('data.js', '?1798506000000')
    write('data.js', 30 - minute)
    later(minute === 0 ? 15 : 60)
    expect(await isPreviewOutdated()).toBe(false)
  }
  later(10)
  expect(await isPreviewOutdated()).toBe(true)
})
