/*
 * Checks how an agent's environment is put together from the agents' file, the application's
 * variables and those of the start, and which temporary folder it gets. Real files in fresh
 * folders stand behind a stubbed HOME, and the platform is passed as an argument, so the Windows
 * cases run elsewhere too.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { appLog } from '../../base/app-log'
import { GUI_DATA_ENV_VAR } from '../../base/data-dir'
import { buildVellChildEnv, cleanupVellChildTempDir } from '../run/child-temp'
import {
  buildVellRunEnv,
  childProcessEnv,
  disableCwdExecutableSearch,
  loadVellDotenv,
  vellDotenvPath,
} from './run-environment'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  // The module remembers whether it added the search variable; a call for another platform sets
  // that back to false for the next test.
  disableCwdExecutableSearch({}, 'linux')
})

test('the agents file gives way to the application and to the start', () => {
  const home = mkdtempSync(join(tmpdir(), 'dotenv-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('FROM_APP', 'app')
  mkdirSync(join(home, '.vell'))
  // FROM_APP and FROM_START are also in the base, which is spread over the file's values, so only
  // FROM_FILE comes from here, without its quotes.
  writeFileSync(vellDotenvPath(home), '# keys\nFROM_APP=file\nFROM_START=file\nFROM_FILE="a b"\n')
  const env = buildVellRunEnv(false, { ...process.env, FROM_START: 'start' }, true)
  expect(env).toMatchObject({ FROM_APP: 'app', FROM_START: 'start', FROM_FILE: 'a b' })
  expect(env.ELECTRON_RUN_AS_NODE).toBe('1')
})

test('a missing agents file is silent, an unreadable one is logged', () => {
  const warn = vi.spyOn(appLog, 'warn').mockImplementation(() => {})
  const dir = mkdtempSync(join(tmpdir(), 'dotenv-'))
  expect(loadVellDotenv(join(dir, 'none'))).toEqual({})
  expect(warn).not.toHaveBeenCalled()
  // Reading a folder fails with an error other than a missing file, so it is logged, and the
  // result is still empty.
  expect(loadVellDotenv(dir)).toEqual({})
  expect(warn).toHaveBeenCalledWith('vell', `Could not read ${dir}`, expect.any(Error))
})

test('one odd line of the agents file takes no other with it', () => {
  const path = join(mkdtempSync(join(tmpdir(), 'dotenv-')), '.env')
  writeFileSync(path, '\uFEFFFIRST_KEY=1\r\nstray\r\nSECOND_KEY=2\n=\nexport  THIRD_KEY=3\n')
  expect(loadVellDotenv(path)).toEqual({ FIRST_KEY: '1', SECOND_KEY: '2', THIRD_KEY: '3' })
})

test('the search switch stays with the application and cmd.exe unless the user set it', () => {
  const env: NodeJS.ProcessEnv = { A: '1' }
  disableCwdExecutableSearch(env, 'win32')
  expect(childProcessEnv(true, env)).toEqual({ A: '1', NoDefaultCurrentDirectoryInExePath: '1' })
  expect(childProcessEnv(false, env)).toEqual({ A: '1' })

  // The name is compared without regard to case, so the user's own entry counts as set: nothing is
  // added and nothing is filtered out later.
  const users = { nodefaultcurrentdirectoryinexepath: '0' }
  disableCwdExecutableSearch(users, 'win32')
  expect(childProcessEnv(false, users)).toEqual({ nodefaultcurrentdirectoryinexepath: '0' })
})

test('on Windows agents get a temporary folder of ours, which the quit empties', () => {
  const home = mkdtempSync(join(tmpdir(), 'child-temp-'))
  const own = join(home, 'data', 'tmp')
  vi.stubEnv('HOME', home)
  vi.stubEnv(GUI_DATA_ENV_VAR, join(home, 'data'))
  expect(buildVellChildEnv('linux')).toEqual({})
  expect(existsSync(own)).toBe(false)

  expect(buildVellChildEnv('win32')).toEqual({ TEMP: own, TMP: own, TMPDIR: own })
  mkdirSync(join(own, 'left', 'over'), { recursive: true })
  cleanupVellChildTempDir('win32')
  expect(readdirSync(own)).toEqual([])

  // No folder can be created below a plain file, so the choice falls back to the one in the home
  // folder.
  writeFileSync(join(home, 'file'), '')
  vi.stubEnv(GUI_DATA_ENV_VAR, join(home, 'file'))
  expect(buildVellChildEnv('win32').TEMP).toBe(join(home, '.vell', 'tmp'))
})
