import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { ended } from './ended.js'

// Only once its parent is a program that waits for nobody: a shell would take the news.
const end = (how: string) => `until grep -q sleep /proc/$PPID/comm; do sleep 0.02; done; ${how}`

test.runIf(process.platform === 'linux').each([
  ['exit 3', 3],
  ['kill -TERM $$', 0],
  ['kill -KILL $$', 137],
])('the end of a process counts when the system holds back the news: %s', async (how, code) => {
  const holder = spawn('sh', ['-c', `sh -c '${end(how)}' & echo $!; exec sleep 60`])
  onTestFinished(() => void holder.kill())
  const [pid] = await once(holder.stdout, 'data')
  const child = { pid: Number(pid), once() {} } as unknown as ChildProcess
  expect(await ended(child)).toBe(code)
})
