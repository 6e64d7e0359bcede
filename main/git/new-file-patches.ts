import { lstat, open, readlink } from 'node:fs/promises'
import { quoteGitPath } from '../../shared/git/paths'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import { bytesOfName, pathOnDisk } from './changed-paths'
import { REMADE_FOLDERS } from './remade-folders'

const FILES_AT_ONCE = 16
/** As far as git itself looks for a zero. */
const BINARY_PROBE_BYTES = 8000
const FILE_MODE = '100644'
const SYMLINK_MODE = '120000'

interface NewFile {
  path: string | Buffer
  /** Its name inside the repository. */
  key: Buffer
  isFile: boolean
  size: number
  isRemade: boolean
  /** Null of a file that is gone or can't be read. */
  patch: string | null
}

/** The two names in the header of a patch. */
export const headerSides = (path: Buffer): string[] =>
  ['a/', 'b/'].map((side) => quoteGitPath(Buffer.concat([Buffer.from(side), path])))

function newFileHeader(path: Buffer, mode: string) {
  const [oldSide, newSide] = headerSides(path)
  const text = `diff --git ${oldSide} ${newSide}\nnew file mode ${mode}\nindex 0000000..0000000\n`
  return { text, newSide }
}

/** The patch that git would show of a file it doesn't know yet. */
function buildNewFileDiff(path: Buffer, content: string, mode = FILE_MODE): string {
  const { text, newSide } = newFileHeader(path, mode)
  if (!content) return text
  const isClosed = content.endsWith('\n')
  const lines = (isClosed ? content.slice(0, -1) : content).split('\n')
  const body = lines.map((line) => `+${line}\n`).join('')
  const end = isClosed ? '' : '\\ No newline at end of file\n'
  return `${text}--- /dev/null\n+++ ${newSide}\n@@ -0,0 +1,${lines.length} @@\n${body}${end}`
}

function buildBinaryDiff(path: Buffer): string {
  const { text, newSide } = newFileHeader(path, FILE_MODE)
  return `${text}Binary files /dev/null and ${newSide} differ\n`
}

/** Null of a binary file. */
async function readText(path: string | Buffer): Promise<string | null> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(BINARY_PROBE_BYTES))
    const start = buffer.subarray(0, bytesRead)
    if (start.includes(0)) return null
    const rest = bytesRead < BINARY_PROBE_BYTES ? [] : [await file.readFile()]
    return Buffer.concat([start, ...rest]).toString()
  } finally {
    await file.close()
  }
}

/** Has small files read first, and those of packages and builds last: there may be no end of them. */
async function addTexts(files: NewFile[], allowance: number): Promise<void> {
  const ordered = files.toSorted((a, b) => +a.isRemade - +b.isRemade || a.size - b.size)
  let bytesLeft = allowance
  const read = async (file: NewFile) => {
    if (file.size > bytesLeft) return
    bytesLeft -= file.size
    const text = await readText(file.path).catch(() => {
      file.patch = null
      return null
    })
    if (text === null) bytesLeft += file.size
    else file.patch = buildNewFileDiff(file.key, text)
  }
  // In rounds, so that the same files get their turn each time, however fast each is read.
  for (let start = 0; start < ordered.length; start += FILES_AT_ONCE) {
    await Promise.all(ordered.slice(start, start + FILES_AT_ONCE).map(read))
  }
}

/** A link has its patch at once; a file counts as binary until its text has been read. */
async function inspect(folder: string, prefix: string, name: string): Promise<NewFile> {
  const path = pathOnDisk(folder, name)
  const key = Buffer.concat([Buffer.from(prefix), bytesOfName(name)])
  const isRemade = name
    .split('/')
    .slice(0, -1)
    .some((part) => REMADE_FOLDERS.has(part))
  const file = { path, key, isRemade, isFile: false, size: 0, patch: null }
  try {
    const stats = await lstat(path)
    if (stats.isFile())
      return { ...file, isFile: true, size: stats.size, patch: buildBinaryDiff(key) }
    if (!stats.isSymbolicLink()) return file
    // A link is its target's name. Its target's text may lie anywhere.
    return { ...file, patch: buildNewFileDiff(key, await readlink(path), SYMLINK_MODE) }
  } catch {
    return file
  }
}

/**
 * The patches of files that git doesn't know yet, by their names in `folder`, whose place in the
 * repository is `prefix`. A text that no longer fits the allowance of bytes shows as binary.
 */
export async function readNewFilePatches(
  folder: string,
  prefix: string,
  names: readonly string[],
  allowance: number,
): Promise<string[]> {
  const files = await mapWithConcurrency(names, FILES_AT_ONCE, (name) =>
    inspect(folder, prefix, name),
  )
  await addTexts(
    files.filter(({ isFile }) => isFile),
    allowance,
  )
  return files.flatMap(({ patch }) => patch ?? [])
}
