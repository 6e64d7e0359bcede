/*
 * Drives real shells through the registered handlers, as the page would, and tests OutputFlow
 * separately with a made-up source. One workspace serves most tests; what is broadcast gathers in
 * screen and exits, which are emptied after each test. Output is acknowledged as it comes unless
 * isPageBehind is set, so a shell is held up only where a test wants that. Most tests type a
 * command and then look at the screen again and again until its answer is there.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { BridgePushes } from '../../shared/bridge/contract'
import { eventually } from '../../test/eventually'
import { gone, isAlive } from '../../test/processes'
import { request } from '../../test/requests'
import { imitateWindows } from '../../test/windows'
import { endAll, stillLiving } from '../base/lifetime'
import { runProcess } from '../base/run-process'
import { openWorkspaces } from '../workspaces/testing'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { OutputFlow } from './output-flow'
import { registerTerminalHandlers } from './terminal-handlers'
import { WorkspaceTerminals } from './workspace-terminals'

/**
 * The real path, because the shell's folder is compared with it as text and the temporary folder
 * may be a symbolic link, as on macOS.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'terminal-')))
let manager: WorkspaceManager
let workspaceId: string
let screen = ''
let isPageBehind = false
const exits: BridgePushes['event:terminal-exit'][] = []

beforeAll(async () => {
  vi.stubEnv('HOME', root)
  vi.stubEnv('SHELL', '/bin/bash')
  // Set so that the first test can show that it doesn't reach the shell.
  vi.stubEnv('GIT_DIR', '/elsewhere')
  // With bracketed paste on, bash writes escape sequences before a command's output, and patterns
  // that want the answer right after a line break would not match.
  writeFileSync(join(root, '.inputrc'), 'set enable-bracketed-paste off\n')
  manager = await openWorkspaces(join(root, 'data'))
  workspaceId = (await manager.createWorkspace('root', root)).id
  registerTerminalHandlers({
    workspaceManager: manager,
    terminals: new WorkspaceTerminals(),
    broadcast(channel, payload) {
      if (channel === 'event:terminal-exit') exits.push(payload as (typeof exits)[0])
      if (channel !== 'event:terminal-data') return
      const { data } = payload as BridgePushes['event:terminal-data']
      screen += data
      if (!isPageBehind) void request('terminal:acknowledge', workspaceId, data.length)
    },
  })
})
afterEach(async () => {
  // This request doesn't wait for the shell to end, so endAll has to follow before the records are
  // emptied.
  await request('terminal:stop', workspaceId)
  await endAll()
  screen = ''
  exits.length = 0
})
afterAll(() => {
  manager.stopAll()
  rmSync(root, { recursive: true, force: true, maxRetries: 5 })
})

const start = (options = {}) => request('terminal:start', workspaceId, options)
const type = (text: string) => request('terminal:input', workspaceId, text)
/** What the shell prints for a command, which is not the command that it echoes. */
async function answer(command: string, pattern: RegExp): Promise<string> {
  await type(`${command}\r`)
  // The echoed command stands behind the prompt, so a pattern that begins with a line break fits
  // only the printed answer. If none comes, the failure shows the whole screen.
  return eventually(() => {
    const [, found] = pattern.exec(screen) ?? []
    expect(found, screen).toBeDefined()
    return found!
  })
}

test('a workspace has one shell, in its folder, which knows the size of its window', async () => {
  const info = await start()
  expect(info).toMatchObject({ shell: '/bin/bash', cwd: root })
  // The second start gets the shell that runs already, and its 100 columns are ignored: stty still
  // says 24 80 below, rows first.
  expect(await start({ cols: 100 })).toEqual(info)
  // The line ends in two colons with the empty GIT_DIR between them; the greedy group takes the
  // first of them and leaves the last to the pattern.
  expect(await answer('echo "at:$PWD:$TERM:$GIT_DIR:"', /\nat:(.*):/)).toBe(
    `${root}:xterm-256color:`,
  )
  expect(await answer('stty size', /\n(\d+ \d+)\r/)).toBe('24 80')
  await request('terminal:resize', workspaceId, { cols: 91, rows: 33 })
  // The pattern asks for 33 rows, because the earlier answer of 24 80 is still on the screen and
  // would match a looser one.
  expect(await answer('stty size', /\n(33 \d+)\r/)).toBe('33 91')
})

test.runIf(process.platform === 'linux')(
  'other programs get no hold of an open terminal, through which they could read and type',
  async () => {
    await start()
    // The controlling side of a pseudo-terminal shows up as ptmx among a process's open files.
    // Finding descriptor 2 proves that there was a listing at all.
    const { stdout } = await runProcess('ls', ['-l', '/proc/self/fd'])
    expect(stdout).toContain(' 2 -> ')
    expect(stdout).not.toContain('ptmx')

    const folder = join(root, 'other')
    mkdirSync(folder)
    const other = await manager.createWorkspace('other', folder)
    onTestFinished(() => request('terminal:stop', other.id))
    const { pid } = await request('terminal:start', other.id, {})
    const probe = 'echo "shell:$$:$0:$SHLVL:$-:"; ls -l /proc/$$/fd; echo all:seen:\r'
    await request('terminal:input', other.id, probe)
    await eventually(() => expect(screen).toMatch(/\nall:seen:/))
    // The pid is the one that start reported and SHLVL is just one above ours, so no other shell
    // is left in between. The flags must contain i, for interactive, and no p, which stands for
    // privileged mode.
    const level = Number(process.env.SHLVL ?? 0) + 1
    expect(screen).toMatch(new RegExp(`\nshell:${pid}:/bin/bash:${level}:[^p]*i[^p]*:`))
    expect(screen).toContain(' 2 -> ')
    expect(screen).not.toContain('ptmx')
  },
)

test('what the page may not ask is refused', async () => {
  for (const cols of [0, 10_001, 2.5, null]) {
    await expect(start({ cols })).rejects.toThrow('Invalid terminal size')
  }
  await expect(request('terminal:start', 'nobody')).rejects.toThrow('Unknown terminal workspace')
  await expect(request('terminal:input', workspaceId, 5 as never)).rejects.toThrow('be a string')
  // Without a shell the text is dropped and no error is raised; stopping an unknown workspace does
  // nothing either.
  await type('nobody reads this')
  await request('terminal:stop', 'nobody')
  vi.stubEnv('SHELL', '/bin/no-such-shell')
  // A failed start must clear its entry, or the next one would be given the same rejected promise
  // instead of a new shell.
  await expect(start()).rejects.toThrow('ENOENT')
  vi.stubEnv('SHELL', '/bin/bash')
  expect((await start()).pid).toBeGreaterThan(0)
})

test('all output comes before the word that the shell has ended', async () => {
  const { pid } = await start()
  await type("head -c 3000000 /dev/zero | tr '\\0' x; echo; echo last; exit 3\r")
  await eventually(() => expect(exits).toEqual([{ workspaceId, exitCode: 3, signal: undefined }]))
  // At least, not exactly, because the echoed command contains the letter x too.
  expect(screen.match(/x/g)!.length).toBeGreaterThanOrEqual(3_000_000)
  expect(screen).toMatch(/\nlast\r\n/)
  expect(stillLiving()).toEqual([])
  // The entry went with the shell, so this resize finds nothing to do, and the start after it
  // makes a new process.
  await request('terminal:resize', workspaceId, {})
  expect((await start()).pid).not.toBe(pid)
})

function holdPageUp(): void {
  isPageBehind = true
  onTestFinished(() => {
    isPageBehind = false
  })
}

test('the last output of a shell comes also while the page is behind', async () => {
  await start()
  holdPageUp()
  // Over a million characters go unacknowledged, and the last line is printed after a rest, just
  // before the exit. Only the end of the screen is checked, as that is what could get lost.
  await type("head -c 1003000 /dev/zero | tr '\\0' x; sleep 0.3; echo; echo last; exit 3\r")
  await eventually(() => expect(exits).toHaveLength(1))
  expect(screen.slice(-100)).toMatch(/\nlast\r\n/)
})

test('a stopped shell takes its jobs along, save those meant to stay, however stubborn it is', async () => {
  const { pid } = await start()
  // The echoed command has $! where the pattern wants digits, so only the shell's own answer can
  // match.
  const job = Number(await answer('sleep 1234 & echo job:$!:', /\njob:(\d+):/))
  // It speaks once the hang-up can't reach it any more.
  const keep = `nohup sh -c 'printf "\\nkept:%s:" $$ >/dev/tty; exec sleep 1235' >/dev/null &`
  const kept = Number(await answer(keep, /\nkept:(\d+):/))
  await request('terminal:stop', workspaceId)
  await Promise.all([gone(pid), gone(job)])
  // Under nohup the job ignores the hang-up and outlives its shell, so the test has to end it
  // itself.
  expect(isAlive(kept)).toBe(true)
  process.kill(kept)
  // A shell that is stopped on request sends no exit event.
  expect(exits).toEqual([])

  const stubborn = await start()
  // This shell ignores the hang-up, so ending it takes the full second of HANG_UP_MS and then
  // SIGKILL.
  await answer("trap '' HUP; echo deaf:now:", /\ndeaf:(now):/)
  // Its standard input is closed, so a plain shell would leave; this one waits for its child.
  await answer('echo waits:now:; sleep 3', /\nwaits:(now):/)
  await endAll()
  expect(isAlive(stubborn.pid)).toBe(false)
})

test('a closed project has no shell left, also on Windows, where its end takes time', async () => {
  const other = await manager.createWorkspace('other', mkdtempSync(join(root, 'closed-')))
  const { pid } = await request('terminal:start', other.id, {})
  // The sum is written out so that slow:1: appears only when the shell has run the command, not
  // when it echoes it.
  await request('terminal:input', other.id, "trap '' HUP; echo slow:$((1)):; sleep 2; exit\r")
  await eventually(() => expect(screen).toContain('slow:1:'))
  // Not before the start, which picks its shell by platform. From here on the end is found by
  // looking for the process every 50 ms for at most 4 seconds; the shell ignores the hang-up but
  // leaves after its 2 seconds of sleep, well within that.
  imitateWindows()
  await manager.removeWorkspace(other.id)
  expect(isAlive(pid)).toBe(false)
})

test('a shell that is held up by the page takes its jobs along too', async () => {
  const { pid } = await start()
  const job = Number(await answer('sleep 1234 & echo job:$!:', /\njob:(\d+):/))
  holdPageUp()
  // The loop has no end, so the shell gets stuck writing once nobody reads, and the stop has to
  // work in that state.
  await type('while :; do echo "$PATH"; done\r')
  await eventually(() => expect(screen.length).toBeGreaterThan(1_000_000))
  // Until the system holds no more for a reader either.
  await sleep(200)
  await request('terminal:stop', workspaceId)
  await Promise.all([gone(pid), gone(job)])
})

test('what a busy program leaves unread waits for it, and holds up nobody else', async () => {
  await start()
  // With echo on, the 30000 typed lines would come back as output too.
  await answer('stty -echo; echo quiet:now:', /\nquiet:(now):/)
  await type('echo busy:now:; sleep 1; echo "lines:$(wc -l):"\r')
  await eventually(() => expect(screen).toContain('busy:now:'))
  const before = performance.now()
  // Each line is 7 characters but 8 bytes, as ß takes two in UTF-8: 240000 bytes for a program
  // that is still asleep. The call must return without waiting for it to read. The final Ctrl-D
  // ends the input of wc.
  await type(`${'Straße\r'.repeat(30_000)}\x04`)
  expect(performance.now() - before).toBeLessThan(500)
  await eventually(() => expect(screen).toContain('lines:30000:'))
})

test('a program is held up while the page is behind, until a new page reads', () => {
  const calls: string[] = []
  const sent: number[] = []
  const source = { pause: () => calls.push('pause'), resume: () => calls.push('resume') }
  const flow = new OutputFlow(source, (data) => sent.push(data.length))
  // Nothing here yields to a timer, so pieces are joined purely by size: 110 times 10000
  // characters go out as 11 batches of 100000.
  for (let piece = 0; piece < 110; piece++) flow.push('x'.repeat(10_000))
  expect(sent).toEqual(Array(11).fill(100_000))
  expect(calls).toEqual(['pause'])
  // Of 1100000 characters 300000 are still open, too many to go on; the next 200000 bring that
  // down to 100000, and the source resumes.
  flow.acknowledge(800_000)
  expect(calls).toEqual(['pause'])
  flow.acknowledge(200_000)
  expect(calls).toEqual(['pause', 'resume'])
  // Another million on top of the 100000 still open brings a second pause, which the reset lifts
  // without any acknowledgement.
  for (let piece = 0; piece < 100; piece++) flow.push('x'.repeat(10_000))
  flow.reset()
  expect(calls).toEqual(['pause', 'resume', 'pause', 'resume'])
  flow.close()
})

test('output that runs on is joined, but the answer to a key is not kept back', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const sent: string[] = []
  const source = { pause: () => {}, resume: () => {} }
  const flow = new OutputFlow(source, (data) => sent.push(data))
  const push = (pieces: string) => {
    for (const piece of pieces) {
      flow.push(piece)
      vi.advanceTimersByTime(10)
    }
  }
  // The pieces come 10 ms apart: the first leaves alone, the next five are joined, and g is still
  // waiting when hurry is called. After that g, h and i each go out by themselves.
  push('abcdefg')
  expect(sent).toEqual(['a', 'bcdef'])
  flow.hurry()
  push('hi')
  expect(sent).toEqual(['a', 'bcdef', 'g', 'h', 'i'])
})
