import { afterAll, expect } from 'vitest'
import { stillLiving } from '../main/base/lifetime'
import { eventually } from './eventually'

/** Child processes and file watchers, as Node names them. */
const KEPT_OPEN = ['ProcessWrap', 'FSEventWrap', 'StatWatcher']

// Whatever a test starts ends with its owner: here, by the end of the file.
afterAll(
  () =>
    eventually(() => {
      const left = process.getActiveResourcesInfo().filter((kind) => KEPT_OPEN.includes(kind))
      expect([...stillLiving(), ...left]).toEqual([])
    }),
  30_000,
)
