import { constants } from 'node:fs'
import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { gone, isAlive } from '../../test/processes'
import { endApp } from './lifetime'
import { runProcess } from './run-process'
import { runWithoutPipes } from './run-without-pipes'

const node = (code: string, options = {}) => runProcess(process.execPath, ['-e', code], options)

test('answers output, exit code and input', async () => {
  const result = await node(
    'process.stdin.on("data", d => { process.stdout.write(d); console.error("é"); process.exitCode = 3 })',
    { input: 'привет' },
  )
  expect(result).toMatchObject({ code: 3, stdout: 'привет', stderr: 'é\n', timedOut: false })
})

test('a time limit ends the child and what it started', async () => {
  let pid = 0
  const result = await node(
    `const c = require("child_process").spawn(process.execPath, ["-e", "setInterval(()=>{},1e3)"]);
     process.stdout.write(String(c.pid)); setInterval(()=>{},1e3)`,
    { timeoutMs: 3000, onOutput: (text: string) => (pid = Number(text)) },
  )
  expect(result.timedOut).toBe(true)
  expect(pid).toBeGreaterThan(0)
  await gone(pid)
})

test('a job left in the background neither delays the result nor ends with it', async () => {
  const result = await runProcess('sh', ['-c', 'sleep 600 & echo $!; exit 4'])
  const job = Number(result.stdout)
  expect(result).toMatchObject({ code: 4, timedOut: false })
  expect(isAlive(job)).toBe(true)
  process.kill(job)
})

test.skipIf(process.platform === 'win32')(
  'a child is guarded from its start to its end',
  async () => {
    const told: string[] = []
    const guard = (group: number) => {
      told.push(`guards ${isAlive(group)}`)
      return () => told.push(`lets go ${isAlive(group)}`)
    }
    await node('setTimeout(() => {}, 50)', { guard })
    expect(told).toEqual(['guards true', 'lets go false'])
  },
)

test('output beyond the limit is dropped and said', async () => {
  const result = await node('process.stdout.write("x".repeat(1e6))', { maxOutputBytes: 1000 })
  expect(result).toMatchObject({ code: 0, truncated: true })
  expect(result.stdout).toHaveLength(1000)
})

test.skipIf(process.platform !== 'linux').each([
  ['linux', constants.O_APPEND],
  ['win32', 0],
] as const)(
  'the file that a program on %s prints into is one its shell can use',
  async (name, appends) => {
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue(name)
    const { stdout } = await runWithoutPipes('cat', ['/proc/self/fdinfo/1'], {
      maxOutputBytes: 999,
    })
    platform.mockRestore()
    const flags = Number.parseInt(/flags:\s*(\d+)/.exec(stdout)?.[1] ?? '', 8)
    expect(flags & (constants.O_APPEND | constants.O_RDWR)).toBe(appends | constants.O_RDWR)
  },
)

test('a missing program rejects', async () => {
  await expect(runProcess('/no/such/program', [])).rejects.toThrow('ENOENT')
})

test('no program starts upon an answer that comes once the application has ended', async () => {
  const result = runProcess('sleep', ['600'], { cwd: tmpdir() })
  await endApp()
  await expect(result).rejects.toThrow('quitting')
})
