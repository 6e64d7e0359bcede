import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { gone, isAlive } from '../../../test/processes'
import { getVellCli, setVellExecutableOverride } from '../find/cli'
import { scriptedAgents, useCmdAgent } from '../testing'
import { runVellCli } from './one-shot'

const agent = scriptedAgents()

const IGNORE_PROBE = { on: { probe: [] } }

test('starts once for callers that ask together, and not again while it runs', async () => {
  const { manager, start, heard, log } = agent()
  const [first, second] = await Promise.all([start(), start()])
  expect(first).toEqual(second)
  expect(first).toMatchObject({ status: 'running', error: null, startupPhase: null })
  expect(await manager.start({ cwd: '/nowhere' })).toEqual(first)
  expect(log().filter((entry) => entry.event === 'start')).toHaveLength(1)
  expect(heard).toEqual([
    ['status-change', 'starting'],
    ['status-change', 'running'],
  ])
  manager.stop()
  expect(manager.getStatus()).toMatchObject({ status: 'stopped', pid: null, engine: 'vell' })
})

test('a crash is tried again once, and the error tells all that was written', async () => {
  const crash = { start: [{ stderr: 'ключа нет ' }, { exit: 1 }] }
  const { start, log } = agent(crash)
  const notice = 'Vell exited with code 1 before becoming ready.'
  expect(await start()).toMatchObject({
    status: 'error',
    pid: null,
    error: [`ключа нет `, notice, `ключа нет `, notice].join('\n'),
  })
  expect(log().filter((entry) => entry.event === 'start')).toHaveLength(2)
})

test('the second attempt may succeed', async () => {
  const { start, heard } = agent({ start: [[{ stderr: 'busy' }, { exit: 3 }], []] })
  expect(await start()).toMatchObject({ status: 'running', error: null })
  expect(heard).toHaveLength(2)
})

test.each([
  ['with code 0', [{ exit: 0 }]],
  ['by a signal', [{ signal: 'SIGKILL' as const }]],
])('a silent end %s leaves the general text', async (_, start) => {
  const status = await agent({ start }).start()
  expect(status).toMatchObject({ status: 'error', error: 'Vell crashed before becoming ready.' })
})

test.each([
  ['silent', [], null, 'Vell produced no output within 120s.\n\nNo output captured'],
  [
    'silent but for its errors',
    [{ stderr: ' loading ' }],
    'stderr',
    'Vell produced no output within 120s.\n\nVell stderr captured during startup:\nloading',
  ],
  [
    'busy',
    [{ raw: 'noise\n' }],
    'parse-error',
    'Vell started but did not become ready within 120s.',
  ],
])('an agent that stays %s is given up, and killed', async (_, steps, sign, text) => {
  const { manager, start, heard } = agent({ ...IGNORE_PROBE, start: steps })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const starting = start()
    while (!manager.getStatus().pid) await setImmediate()
    const { pid } = manager.getStatus()
    if (sign) await once(manager, sign)
    vi.advanceTimersByTime(19_999)
    expect(manager.getStatus().startupPhase).toBe('spawning')
    vi.advanceTimersByTime(1)
    expect(manager.getStatus().startupPhase).toBe('waiting-on-engine')
    vi.advanceTimersByTime(100_000)
    const status = await starting
    expect(status).toMatchObject({ status: 'error', pid: null, startupPhase: null })
    expect(status.error).toContain(text)
    expect(heard.filter((item) => !String(item).startsWith('parse-error'))).toEqual([
      ['status-change', 'starting'],
      ['startup-phase', 'waiting-on-engine'],
      ['status-change', 'error'],
    ])
    await gone(pid!, 15_000)
  } finally {
    vi.useRealTimers()
  }
})

test('a folder that is none fails before anything is spawned', async () => {
  const { manager, options, log } = agent()
  const cwd = join(options.cwd!, 'file')
  writeFileSync(cwd, '')
  const status = await manager.start({ ...options, cwd })
  expect(status).toMatchObject({
    status: 'error',
    error: `Vell working directory does not exist or is not a directory:\n  ${cwd}`,
  })
  expect(log()).toEqual([])
})

test('a .cmd agent works nowhere rather than in a folder that cmd.exe takes for the wrong one', async () => {
  await useCmdAgent()
  const { manager, options, start } = agent()
  expect(await start()).toMatchObject({ status: 'running' })
  manager.stop()
  const cwd = `/${options.cwd}`
  const reason = expect.stringContaining(`in a network or WSL folder:\n  ${cwd}\n`)
  expect(await manager.start({ ...options, cwd })).toMatchObject({ status: 'error', error: reason })
  expect(await runVellCli(['list'], cwd, 20_000)).toEqual({ success: false, output: reason })
  expect(await runVellCli(['--version'], cwd, 20_000)).toMatchObject({ success: true })
})

test('a refused command line is tried twice', async () => {
  const { manager, options } = agent()
  const status = await manager.start({ ...options, args: ['a\0b'] })
  expect(status.status).toBe('error')
  expect(status.error?.split('\n')).toHaveLength(2)
})

test('a program that the system will not run is tried twice', async () => {
  const { options, start } = agent()
  const program = join(options.cwd!, 'locked')
  writeFileSync(program, '', { mode: 0o644 })
  const { script } = await getVellCli()
  setVellExecutableOverride(program, 'vell')
  try {
    const error = `Spawn error: spawn ${program} EACCES`
    expect(await start()).toMatchObject({ status: 'error', error: `${error}\n${error}` })
  } finally {
    setVellExecutableOverride(script, 'vell')
  }
})

test('a stop ends a start under way; a start right after it is a new one', async () => {
  const { manager, start } = agent({ on: { probe: [[], [], []] } })
  const ended = start()
  manager.stop()
  const next = start()
  manager.stop()
  expect(await ended).toMatchObject({ status: 'stopped', error: null })
  expect(await next).toMatchObject({ status: 'stopped' })
  expect(await start()).toMatchObject({ status: 'running' })
})

test('a listener may stop the start it hears of', async () => {
  const { manager, start, log } = agent()
  manager.once('status-change', () => manager.stop())
  expect(await start()).toMatchObject({ status: 'stopped', pid: null })
  expect(log()).toEqual([])
})

test('an exit of its own is told after all it said, then fails the waiting commands', async () => {
  const { manager, start, heard } = agent({
    on: { abort: [{ send: { type: 'agent_end' } }, { raw: '{"type":"last"}' }, { exit: 7 }] },
  })
  const { pid } = await start()
  heard.length = 0
  const command = manager.sendCommand({ type: 'abort' })
  command.catch(() => heard.push('rejected'))
  await expect(command).rejects.toThrow('Vell process exited')
  expect(heard).toEqual([
    { type: 'agent_end' },
    { type: 'last' },
    ['status-change', 'stopped'],
    ['exit', { code: 7, signal: null }],
    'rejected',
  ])
  expect(manager.getStatus()).toMatchObject({ status: 'stopped', pid, error: null })
  expect(await start()).toMatchObject({ status: 'running' })
})

test('stopAndWait returns when the process is gone', async () => {
  const { manager, start } = agent()
  await manager.stopAndWait()
  const { pid } = await start()
  await manager.stopAndWait(15_000)
  expect(isAlive(pid!)).toBe(false)
})

test('an agent that ignores SIGTERM is killed after three seconds', async () => {
  const { manager, start } = agent({ stubborn: true })
  const { pid } = await start()
  await manager.stopAndWait(15_000)
  expect(isAlive(pid!)).toBe(false)
})
