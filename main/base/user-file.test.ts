/*
 * Checks `writeUserFile` on real files: what must survive a write that succeeds, and what must
 * survive one that fails. The cases cover both ways of writing, a new file put in the old one's
 * place and an overwrite where it lies.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeUserFile } from './user-file'

const folder = () => mkdtempSync(join(tmpdir(), 'user-file-'))

test('a file keeps its mode and every link to it', async () => {
  const dir = folder()
  const path = join(dir, 'run.sh')
  writeFileSync(path, 'old')
  chmodSync(path, 0o750)
  symlinkSync('run.sh', join(dir, 'symbolic'))
  await writeUserFile(join(dir, 'symbolic'), 'new')
  expect(readFileSync(path, 'utf8')).toBe('new')
  expect(statSync(path).mode & 0o777).toBe(0o750)

  // With a second hard link the text has to be written in place; a replacement would leave `hard`
  // with the old text.
  linkSync(path, join(dir, 'hard'))
  await writeUserFile(path, 'newest')
  expect(readFileSync(join(dir, 'hard'), 'utf8')).toBe('newest')
  expect(readdirSync(dir).sort()).toEqual(['hard', 'run.sh', 'symbolic'])
})

test.each([false, true])('a disk that is full costs no text; hard links: %s', async (isLinked) => {
  const dir = folder()
  const path = join(dir, 'text')
  writeFileSync(path, 'precious')
  if (isLinked) linkSync(path, join(dir, 'other'))
  // A limit on the size of files stands in for the end of the disk.
  const script = `import { writeUserFile } from ${JSON.stringify(join(import.meta.dirname, 'user-file.ts'))}
    process.on('SIGXFSZ', () => {})
    await writeUserFile(${JSON.stringify(path)}, 'x'.repeat(5_000_000)).catch((error) => console.log(error.code))`
  // Bash counts this limit in units of 1024 bytes, so the 5,000,000 letters don't fit. The script
  // handles SIGXFSZ, or the signal would end it before it sees EFBIG.
  const args = ['-c', 'ulimit -f 1000; exec "$0" --import tsx --input-type=module -e "$1"']
  const said = execFileSync('bash', [...args, process.execPath, script], { encoding: 'utf8' })
  expect(said.trim()).toBe('EFBIG')
  expect(readFileSync(path, 'utf8')).toBe('precious')
  expect(readdirSync(dir)).toHaveLength(isLinked ? 2 : 1)
})

test.runIf(process.platform === 'linux')('a full disk is named', async () => {
  // Each write to this device fails with ENOSPC.
  await expect(writeUserFile('/dev/full', 'text')).rejects.toThrow('the disk is full')
})
