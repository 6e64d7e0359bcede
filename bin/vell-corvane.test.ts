import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'

// The launcher in an installation of its own, with a program in the shell's place.
let root: string
const put = (path: string, text: string) => {
  const file = join(root, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  chmodSync(file, 0o755)
}
const installShell = (body: string) =>
  put('node_modules/electron/dist/electron', `#!/bin/sh\n${body}\n`)

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'launcher-')))
  cpSync(import.meta.dirname, join(root, 'bin'), { recursive: true })
  put('package.json', JSON.stringify({ type: 'module', version: '1.2.3', main: 'dist/main.js' }))
  put('dist/main.js', '')
})

function launch(...args: string[]) {
  const child = spawn(process.execPath, [join(root, 'bin/vell-corvane.js'), ...args], {
    cwd: root,
    env: { ...process.env, PATH: '/usr/bin:/bin' },
  })
  const texts = { out: '', err: '' }
  child.stdout.on('data', (chunk) => (texts.out += chunk))
  child.stderr.on('data', (chunk) => (texts.err += chunk))
  return { child, texts, ended: ended(child).then((code) => ({ code, ...texts })) }
}
const ended = async (child: ChildProcess) => (await once(child, 'close'))[0] as number

test.each([
  [['.'], 'root'],
  [['--odd', '.'], 'none'],
  [[], 'none'],
])('%j opens the folder: %s', async (args, folder) => {
  installShell('for app; do :; done; echo "$app|$VELL_DESKTOP_WORKSPACE"; exit 7')
  const expected = folder === 'root' ? root : ''
  expect(await launch(...args).ended).toMatchObject({ code: 7, out: `${root}|${expected}\n` })
})

test('help comes before version, and neither needs the application', async () => {
  const help = await launch('-v', '--help').ended
  expect(help.code).toBe(0)
  expect(help.out).toMatch(/^\n {2}vell-corvane v1\.2\.3 — Desktop GUI for the Vell coding agent\n/)
  expect(await launch('x', '-v').ended).toEqual({ code: 0, out: '1.2.3\n', err: '' })
})

test('what is missing is said in turn: shell, application, folder', async () => {
  expect((await launch('gone').ended).err).toContain('shell was not found')
  rmSync(join(root, 'dist'), { recursive: true })
  expect((await launch().ended).err).toContain('npm install')
  mkdirSync(join(root, 'node_modules'))
  expect((await launch().ended).err).toContain('Error: App not built.')
  installShell('')
  put('package.json', JSON.stringify({ type: 'module', main: 'unbuilt.js' }))
  expect((await launch('gone').ended).err).toContain('Error: App not built.')
  put('resources/app/package.json', '{}')
  expect(await launch('gone').ended).toEqual({
    code: 1,
    out: '',
    err: `Error: Path does not exist: ${root}/gone\n`,
  })
  expect((await launch('package.json').ended).err).toBe(
    `Error: Not a folder: ${root}/package.json\n`,
  )
})

test.each(['SIGINT', 'SIGTERM'] as const)(
  '%s reaches the application as SIGTERM each time, until it ends',
  async (signal) => {
    installShell(`end() { trap - TERM; kill -TERM $$; }
    trap 'echo asked; trap end TERM' TERM
    echo ready; while :; do sleep 0.05; done`)
    const { child, texts, ended } = launch()
    await expect.poll(() => texts.out).toContain('ready')
    child.kill(signal)
    await expect.poll(() => texts.out).toContain('asked')
    child.kill(signal)
    expect(await ended).toMatchObject({ code: 0, out: 'ready\nasked\n' })
  },
)

test('of several builds the last whole one is started', async () => {
  for (const number of [2, 10, 11]) {
    put(`dist/${number}/dist/node_modules/electron/run.js`, 'console.log(process.argv[2])')
    if (number < 11) put(`dist/${number}/.sources`, '')
  }
  expect(await launch().ended).toMatchObject({ code: 0, out: `${root}/dist/10\n` })
})

test('Ctrl+C in a terminal leaves the application time for its quit', async () => {
  // Like the real shell, it handles each signal once.
  put(
    'dist/node_modules/electron/run.js',
    `const quit = () => setTimeout(() => (console.log('ended in order'), process.exit()), 500)
    process.once('SIGINT', () => (console.log('asked'), quit())).once('SIGTERM', quit)
    setInterval(() => {}, 1000)
    process.stdout.write(String(process.pid))`,
  )
  const { child, texts, ended } = launch()
  await expect.poll(() => texts.out).not.toBe('')
  process.kill(Number(texts.out), 'SIGINT')
  await expect.poll(() => texts.out, { interval: 5 }).toContain('asked')
  child.kill('SIGINT')
  expect(await ended).toMatchObject({ code: 0, out: expect.stringContaining('ended in order') })
})

test('without the shell its stand-in runs the application', async () => {
  put('dist/node_modules/electron/run.js', 'console.log(process.argv[2])')
  expect(await launch().ended).toEqual({ code: 0, out: `${root}\n`, err: '' })
})

test('a crash is no success', async () => {
  installShell('kill -SEGV $$')
  expect((await launch().ended).code).toBe(139)
})
