import {
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { gitDiffPaths, splitGitDiff } from '../../shared/git/diff'
import type { FileChangeEvent, FileTreeNode } from '../../shared/types/files'
import { eventually } from '../../test/eventually'
import { gitSandbox } from '../../test/git'
import { FileService } from './file-service'
import { isIgnoredHomeRootDirName } from './ignore-rules'

const { commit, git, path, repo, write } = gitSandbox()

function folder(name: string, files: Record<string, string | Uint8Array> = {}) {
  const dir = path(name)
  mkdirSync(dir)
  write(dir, files)
  return dir
}

const listing = (node: FileTreeNode): string[] => [
  node.relativePath + (node.type === 'directory' ? '/' : ''),
  ...(node.children ?? []).flatMap(listing),
]

test('the tree: folders first, ignored names left out, links shown, a bounded depth', async () => {
  const dir = folder('tree', {
    'b.txt': '',
    'Build/x': '',
    'build/x': '',
    'a/b/c/d/e.txt': '',
    'a/node_modules/x': '',
  })
  symlinkSync('Build', join(dir, 'alias'))
  symlinkSync('nowhere', join(dir, 'dangling'))
  symlinkSync(folder('elsewhere', { secret: '' }), join(dir, 'outside'))
  const service = new FileService(dir)
  expect(listing(await service.getFileTree())).toEqual([
    '/',
    ...['a/', 'a/b/', 'a/b/c/', 'a/b/c/d/', 'Build/', 'Build/x'],
    ...['alias/', 'alias/x', 'b.txt', 'outside/'],
  ])
  expect(listing(await service.getFileTree(1))).toEqual([
    '/',
    ...['a/', 'Build/', 'alias/', 'b.txt', 'outside/'],
  ])
})

test('a workspace folder that cannot be read is no empty one', async () => {
  const service = new FileService(path('missing'))
  await expect(service.getFileTree()).rejects.toThrow('ENOENT')
  await expect(service.searchFiles('a')).rejects.toThrow('ENOENT')
  await expect(service.searchContent('a')).rejects.toThrow('ENOENT')
})

test('a home folder hides its stores of tools, but only at its top', async () => {
  const dir = folder('user', { '.npm/x': '', 'code/.npm/x': '' })
  const seen = listing(await new FileService(dir, `${dir}/`).getFileTree())
  expect(seen).toEqual(['/', 'code/', 'code/.npm/', 'code/.npm/x'])
  expect(
    ['Library', 'AppData', 'NTUSER.DAT.LOG1'].map((name) =>
      isIgnoredHomeRootDirName(name, 'win32'),
    ),
  ).toEqual([false, true, true])
  expect(isIgnoredHomeRootDirName('Library', 'darwin')).toBe(true)
})

test('names and contents are found', async () => {
  const dir = folder('search', {
    'src/Needle.ts': 'one\n  a needle here  \nneedle again',
    '.env': 'NEEDLE=1',
    Makefile: `${'x'.repeat(300_000)}\n${'é\n'.repeat(200_000)}needle:`,
    'photo.png': 'needle',
    'zeros.txt': 'needle\0',
    'dist/needle.ts': 'needle',
  })
  symlinkSync('src/Needle.ts', join(dir, 'needle-link.ts'))
  const service = new FileService(dir)
  expect((await service.searchFiles('NEEDLE')).map((hit) => hit.relativePath)).toEqual([
    'src/Needle.ts',
  ])
  const nearest = (await service.searchFiles('', 4)).map((hit) => hit.relativePath).sort()
  expect(nearest).toEqual(['.env', 'Makefile', 'photo.png', 'zeros.txt'])
  const hits = await service.searchContent('Needle')
  const brief = hits.map(({ name, line, snippet }) => [name, line, snippet])
  expect(brief.sort()).toEqual([
    ['.env', 1, 'NEEDLE=1'],
    ['Makefile', 200_002, 'needle:'],
    ['Needle.ts', 2, 'a needle here'],
  ])
  expect(await service.searchContent('needle', 1)).toHaveLength(1)
})

test('nothing leads out of the workspace', async () => {
  const dir = folder('inside', { 'sub/a.txt': 'a', '..notes': 'dots' })
  write(path(), { secret: 'secret' })
  symlinkSync('../secret', join(dir, 'link'))
  symlinkSync('..', join(dir, 'up'))
  symlinkSync('../made-later', join(dir, 'dangling'))
  const service = new FileService(dir)
  for (const name of [
    '../secret',
    'sub/../../secret',
    '',
    '.',
    'link',
    'up/secret',
    path('secret'),
  ]) {
    await expect(service.readFileContent(name)).rejects.toThrow('Refusing to read outside')
  }
  for (const name of ['dangling', 'up/new', 'link']) {
    await expect(service.writeFileContent(name, 'x')).rejects.toThrow('Refusing to write outside')
  }
  await expect(service.getFileDiff('../secret')).rejects.toThrow('Refusing to read outside')
  expect(existsSync(path('made-later')) || existsSync(path('new'))).toBe(false)
  expect(await service.readFileContent('..notes')).toBe('dots')
  expect(await service.readFileContent(join(dir, 'sub', 'a.txt'))).toBe('a')
  await service.writeFileContent('sub/new.txt', 'é')
  expect(readFileSync(join(dir, 'sub/new.txt'), 'utf8')).toBe('é')
  await expect(service.writeFileContent('no/folder.txt', '')).rejects.toThrow('ENOENT')
})

test('a file in another encoding is shown but never written over', async () => {
  const dir = folder('latin', { a: Buffer.from([0xe9, 0x0a]), b: '\ufffd' })
  const service = new FileService(dir)
  const text = await service.readFileContent('a')
  await expect(service.writeFileContent('a', `${text}more`)).rejects.toThrow('is not UTF-8 text')
  expect([...readFileSync(join(dir, 'a'))]).toEqual([0xe9, 0x0a])
  await service.writeFileContent('b', '\ufffd!')
})

test('what the editor could not show is refused before it is sent there', async () => {
  const dir = folder('heavy', { 'app.db': Buffer.from([1, 0, 2]), 'all.log': '' })
  truncateSync(join(dir, 'all.log'), 26 * 1024 * 1024)
  const service = new FileService(dir)
  await expect(service.readFileContent('app.db')).rejects.toThrow('is not a text file')
  await expect(service.readFileContent('all.log')).rejects.toThrow('too large')
})

test('the watch tells the last change of a burst, from new folders too', async () => {
  const dir = folder('watched', {
    'a/b/c/d/f': '',
    'a/b/c/d/e/f': '',
    'node_modules/x': '',
    'gone/x': '',
  })
  const service = new FileService(dir)
  const events: FileChangeEvent[] = []
  service.startWatching((event) => events.push(event))
  onTestFinished(() => service.stopWatching())
  const next = async (change: () => void) => {
    events.length = 0
    change()
    await eventually(() => expect(events).not.toHaveLength(0))
    return [events[0]?.changeType, events[0]?.relativePath]
  }
  // The watch sets itself up in the background: poke until it answers.
  await vi.waitFor(
    () => {
      writeFileSync(join(dir, 'a/b/c/d/f'), String(Math.random()))
      expect(events).not.toHaveLength(0)
    },
    { timeout: 10_000, interval: 800 },
  )
  await new Promise((resolve) => setTimeout(resolve, 800))
  const file = (name: string) => () => writeFileSync(join(dir, name), String(Math.random()))
  expect(await next(file('new.txt'))).toEqual(['add', 'new.txt'])
  expect(await next(file('new.txt'))).toEqual(['change', 'new.txt'])
  expect(await next(() => rmSync(join(dir, 'new.txt')))).toEqual(['unlink', 'new.txt'])
  expect(await next(() => rmSync(join(dir, 'gone'), { recursive: true }))).toEqual([
    'unlinkDir',
    'gone',
  ])
  expect(await next(() => mkdirSync(join(dir, 'fresh')))).toEqual(['addDir', 'fresh'])
  expect(await next(file('fresh/x'))).toEqual(['add', 'fresh/x'])
  expect(
    await next(() => {
      file('node_modules/x')()
      file('a/b/c/d/e/f')()
      file('a/b/c/d/f')()
    }),
  ).toEqual(['change', 'a/b/c/d/f'])
  expect(events).toHaveLength(1)
})

test('without git nobody is told that nothing has changed', async () => {
  const service = new FileService(folder('no-git', { a: 'a' }))
  vi.stubEnv('PATH', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  await expect(service.getFileDiff()).rejects.toThrow('not found on this machine')
  expect(await service.getFileDiff('a')).toBe('')
})

test('a folder without a repository has no changes, and nothing fails', async () => {
  const service = new FileService(folder('plain', { a: 'a' }))
  expect((await service.getGitStatus()).size).toBe(0)
  expect(await service.getGitBranch()).toBeNull()
  expect(await service.getGitPrefix()).toBe('')
  expect(await service.getFileDiff()).toBe('')
  expect(await service.getStagedDiff()).toBe('')
})

test('a broken repository says what git said', async () => {
  const dir = repo('broken', { a: 'a' })
  writeFileSync(join(dir, '.git/config'), '[core\n')
  const service = new FileService(dir)
  await expect(service.getGitStatus()).rejects.toThrow(
    /^git status failed: fatal: bad config line 1/,
  )
  expect(await service.getGitBranch()).toBeNull()
})

test('a folder of a repository shows its own changes under their repository names', async () => {
  const dir = repo('mono', { 'services/api/a.txt': 'old\n', 'lib/b.txt': 'old\n' })
  write(dir, {
    'services/api/a.txt': 'new\n',
    'lib/b.txt': 'new\n',
    'lib/c': 'c',
    'services/api/é.txt': 'x\ny',
  })
  symlinkSync(homedir(), join(dir, 'services/api/link'))
  git(dir, 'add', 'lib/b.txt')
  const service = new FileService(join(dir, 'services/api'))
  expect(await service.getGitPrefix()).toBe('services/api/')
  expect(await service.getGitBranch()).toBe('main')
  const status = await service.getGitStatus()
  expect([...status.keys()].sort()).toEqual([
    'lib/b.txt',
    'lib/c',
    'services/api/a.txt',
    'services/api/link',
    'services/api/é.txt',
  ])
  expect(status.get('lib/b.txt')).toEqual({ index: 'M', worktree: ' ', isStaged: true })
  const diff = await service.getFileDiff()
  expect(splitGitDiff(diff)).toHaveLength(3)
  expect(diff).toContain(
    `new file mode 120000\nindex 0000000..0000000\n--- /dev/null\n+++ b/services/api/link\n@@ -0,0 +1,1 @@\n+${homedir()}\n`,
  )
  expect(await service.getFileDiff('é.txt')).toBe(
    'diff --git "a/services/api/\\303\\251.txt" "b/services/api/\\303\\251.txt"\n' +
      'new file mode 100644\nindex 0000000..0000000\n--- /dev/null\n' +
      '+++ "b/services/api/\\303\\251.txt"\n@@ -0,0 +1,2 @@\n+x\n+y\n\\ No newline at end of file\n',
  )
  expect(await service.getStagedDiff()).toBe('')
  expect(await new FileService(dir).getStagedDiff('lib/b.txt')).toContain('+new')
})

test('who asks again is told only what has changed', async () => {
  const dir = repo('again', { 'a.txt': 'a\n' })
  const service = new FileService(dir)
  const ask = async (changes?: string, status?: string) => {
    const shown = await service.getShownChanges(false, changes)
    const entries = await service.getGitStatusChanges(status)
    const values = [shown.value, entries.value && Object.keys(entries.value)]
    return { known: [shown.version, entries.version], values }
  }
  const clean = await ask()
  expect(clean.values).toEqual([{ diff: '', isAllStaged: false }, []])
  write(dir, { 'a.txt': 'b\n' })
  const changed = await ask(...clean.known)
  expect(changed.values).toEqual([
    { diff: expect.stringContaining('+b'), isAllStaged: false },
    ['a.txt'],
  ])
  expect((await ask(...changed.known)).values).toEqual([null, null])
  git(dir, 'add', '.')
  const staged = await ask(...changed.known)
  expect(staged.values).toEqual([{ diff: '', isAllStaged: true }, ['a.txt']])
  expect((await ask(...staged.known)).values).toEqual([null, null])
})

async function patchesOf(service: FileService) {
  return splitGitDiff(await service.getFileDiff())
}

test('reviewed changes are taken back, the staged ones stay', async () => {
  const dir = repo('discard', { 'a.txt': 'committed\n', 'b.txt': 'b\n' })
  write(dir, { 'a.txt': 'staged\n' })
  git(dir, 'add', 'a.txt')
  write(dir, { 'a.txt': 'unstaged\n', 'b.txt': 'other\n', 'new.txt': 'new' })
  const service = new FileService(dir)
  const [a = '', b = '', added = ''] = await patchesOf(service)
  const first = service.discardFileDiff([a, added])
  await expect(service.discardFileDiff([b])).rejects.toThrow('already running')
  await first
  expect(readFileSync(join(dir, 'a.txt'), 'utf8')).toBe('staged\n')
  expect(git(dir, 'status', '--porcelain')).toBe('M  a.txt\n M b.txt')
  await expect(service.discardFileDiff([a])).rejects.toThrow('no longer current')
  await expect(service.discardFileDiff([b, b])).rejects.toThrow('no longer current')
  await expect(service.discardFileDiff([])).rejects.toThrow('no longer current')
})

test('changes are taken back in a folder whose name ends in a blank', async () => {
  const dir = repo('blank ', { 'a.txt': 'a\n' })
  write(dir, { 'a.txt': 'b\n' })
  const service = new FileService(dir)
  await service.discardFileDiff(await patchesOf(service))
  expect(readFileSync(join(dir, 'a.txt'), 'utf8')).toBe('a\n')
})

test('new files whose names are no text are told apart', async () => {
  const dir = repo('bytes', { a: '' })
  for (const byte of [0xe8, 0xe9]) writeFileSync(Buffer.from([...Buffer.from(`${dir}/`), byte]), '')
  const service = new FileService(dir)
  expect([...(await service.getGitStatus()).keys()]).toEqual(['"\\350"', '"\\351"'])
  const headers = (await patchesOf(service)).map((patch) => patch.split('\n')[0])
  expect(headers).toEqual(['350', '351'].map((byte) => `diff --git "a/\\${byte}" "b/\\${byte}"`))
})

test('a bare repository has nothing staged', async () => {
  git(path(), 'clone', '--quiet', '--bare', repo('origin', { a: 'a' }), path('bare.git'))
  expect(await new FileService(path('bare.git')).getStagedDiff()).toBe('')
})

test('a file in conflict is among the changes, with its markers', async () => {
  const dir = repo('conflict', { 'a.txt': 'a\n', 'b.txt': 'b\n', 'gone.txt': 'g\n', '0é': '' })
  git(dir, 'switch', '--quiet', '--create', 'theirs')
  git(dir, 'rm', '--quiet', '0é')
  write(dir, { 'b.txt': 'theirs\n', 'gone.txt': 'theirs\n' })
  commit(dir, 'Theirs')
  git(dir, 'switch', '--quiet', 'main')
  write(dir, { 'b.txt': 'ours\n', '0é': 'ours' })
  git(dir, 'rm', '--quiet', 'gone.txt')
  commit(dir, 'Ours')
  expect(() => git(dir, 'merge', 'theirs')).toThrow()
  const service = new FileService(dir)
  write(dir, { 'a.txt': 'changed\n' })
  const [kept, a = '', b, gone] = await patchesOf(service)
  expect([kept, gone].map((patch) => gitDiffPaths(patch!)?.newPath)).toEqual(['0é', 'gone.txt'])
  expect(a.endsWith('\n-a\n+changed\n')).toBe(true)
  expect(b).toContain('+<<<<<<< HEAD\n ours\n+=======\n+theirs\n')
  await expect(service.discardFileDiff([b!])).rejects.toThrow('cannot be discarded here')
  await service.discardFileDiff([a])
  expect(readFileSync(join(dir, 'a.txt'), 'utf8')).toBe('a\n')
})

test('new packages and pictures leave room for the text of a new source file', async () => {
  const dir = repo('crowded', { a: '' })
  const megabyte = Buffer.alloc(1024 * 1024, `${'x'.repeat(4095)}\n`)
  for (let index = 0; index < 64; index++) {
    write(dir, { [`node_modules/${index}.js`]: megabyte, [`art/${index}.png`]: '' })
    truncateSync(join(dir, `art/${index}.png`), megabyte.length)
  }
  write(dir, { 'src/new.ts': `${megabyte}the end\n` })
  const patches = await patchesOf(new FileService(dir))
  expect(patches).toHaveLength(129)
  expect(patches.at(-1)?.slice(-10)).toBe('\n+the end\n')
  expect(patches.join('').length).toBeLessThan(65 * megabyte.length)
})

test.each([100, 2_000_000])('a new file of %i bytes is shown without them', async (size) => {
  const dir = repo(`film ${size}`, { a: '' })
  write(dir, { 'film.mp4': Buffer.alloc(size) })
  const [patch = ''] = await patchesOf(new FileService(dir))
  expect(patch).toMatch(/new file mode .*\nBinary files \/dev\/null and b\/film\.mp4 differ\n$/s)
})

test('a discard that can not be whole changes nothing', async () => {
  const dir = repo('all-or-none', { 'a.txt': 'a\n', 'link/x': 'x\n' })
  write(dir, {
    'a.txt': 'b\n',
    'latin.txt': Buffer.from([0x61, 0xe9, 0x0a]),
    'zero.bin': Buffer.from([0]),
  })
  const service = new FileService(dir)
  const [a = '', latin = '', zero = ''] = await patchesOf(service)
  await expect(service.discardFileDiff([a, latin])).rejects.toThrow('Git could not discard')
  await expect(service.discardFileDiff([a, zero])).rejects.toThrow('cannot be discarded here')
  expect(readFileSync(join(dir, 'a.txt'), 'utf8')).toBe('b\n')
})

test('looking at changes never takes the lock of the index', async () => {
  const dir = repo('locked', { 'a.txt': 'a\n' })
  utimesSync(join(dir, 'a.txt'), 1_000_000, 1_000_000)
  const index = readFileSync(join(dir, '.git/index'))
  await new FileService(dir).getGitStatus()
  expect(readFileSync(join(dir, '.git/index')).equals(index)).toBe(true)
  git(dir, 'status')
  expect(readFileSync(join(dir, '.git/index')).equals(index)).toBe(false)
})
