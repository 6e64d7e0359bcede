import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import { appLog } from './app-log'
import { JsonFile } from './json-file'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('the latest of the failed writes reaches the disk once there is a way', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const logged = vi.spyOn(appLog, 'error').mockReturnValue()
  const folder = join(mkdtempSync(join(tmpdir(), 'json-file-')), 'data')
  writeFileSync(folder, 'in the way')
  const path = join(folder, 'list.json')
  const file = new JsonFile(path, 'Failed')
  expect(await Promise.all([file.write('first'), file.write('second')])).toEqual([false, false])
  expect(logged).toHaveBeenCalledWith('store', 'Failed', expect.any(Error))
  rmSync(folder)
  vi.advanceTimersToNextTimer().runOnlyPendingTimers()
  vi.useRealTimers()
  await eventually(() => expect(readFileSync(path, 'utf8')).toBe('"second"'))
})
