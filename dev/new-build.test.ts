import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { BUILD_RECORD, buildFolder, keepBuild, newestBuild } from '../bin/builds.js'
import { openBuild } from './new-build'

const ENDED = 2 ** 30

test('a build takes a new folder, and removes only earlier ones that nobody can run any more', () => {
  const root = mkdtempSync(join(tmpdir(), 'builds-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const make = (name: string | number, isWhole: boolean, user?: number) => {
    const folder = buildFolder(root, name)
    mkdirSync(folder, { recursive: true })
    if (isWhole) writeFileSync(join(folder, BUILD_RECORD), '')
    if (user) keepBuild(folder, user)
  }
  make('installers', false)
  make(2, false)
  make(8, true, process.ppid)
  make(9, true, ENDED)
  make(10, true)
  make(11, false, ENDED)
  make(12, false, process.ppid)
  expect(newestBuild(root)).toBe(buildFolder(root, 10))

  expect(openBuild(root)).toBe(buildFolder(root, 13))
  expect(openBuild(root)).toBe(buildFolder(root, 14))
  const left = readdirSync(join(root, 'dist')).sort()
  expect(left).toEqual(['10', '12', '13', '14', '2', '8', 'installers'])
  expect(newestBuild(root)).toBe(buildFolder(root, 10))
})
