import { close, type Dirent, open, read } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { promisify } from 'node:util'
import { cutText } from '../../shared/text/cut-text'
import { foldText } from '../../shared/text/fold-text'
import type { FileSearchResult } from '../../shared/types/files'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import type { IgnoreRule } from './ignore-rules'

const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(
  (
    '.ts .tsx .js .jsx .json .md .mdx .txt .html .css .scss .less .yaml .yml .toml .xml .svg ' +
    '.py .rb .go .rs .java .c .cpp .h .hpp .cs .swift .kt .sh .bash .zsh .fish ' +
    '.env .gitignore .dockerignore .prettierrc .eslintrc'
  ).split(' '),
)
const TEXT_NAMES: ReadonlySet<string> = new Set(['Makefile', 'Dockerfile'])
const SNIPPET_LENGTH = 200
const READ_BYTES = 64 * 1024
/** Longer ones nobody wrote; a file that means harm is one line of gigabytes. */
const MAX_LINE_CHARS = 16 * 1024 * 1024
const FILES_AT_ONCE = 32
const FILES_PER_BATCH = 256

// Plain descriptors: the promise API's file objects take three times as long for small files.
const openFile = promisify(open)
const readInto = promisify(read)
const closeFile = promisify(close)
const spareBuffers: Buffer[] = []

type FoundFile = Pick<FileSearchResult, 'path' | 'relativePath' | 'name'>

/**
 * The regular files below a folder, depth first. Links are not followed. Folders that can't be read are
 * passed over, save the first: then nothing was searched.
 */
async function* walkFiles(
  folder: string,
  isIgnored: IgnoreRule,
  signal?: AbortSignal,
  relativeFolder = '',
  depth = 0,
): AsyncGenerator<FoundFile> {
  let entries: Dirent[]
  try {
    entries = await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if (depth === 0) throw error
    return
  }
  // Of fifty "package.json" the one at the top is wanted first.
  entries.sort((a, b) => Number(a.isDirectory()) - Number(b.isDirectory()))
  for (const entry of entries) {
    if (signal?.aborted) return
    const { name } = entry
    if (isIgnored(name, depth)) continue
    const path = join(folder, name)
    const relativePath = relativeFolder ? `${relativeFolder}/${name}` : name
    if (entry.isDirectory()) yield* walkFiles(path, isIgnored, signal, relativePath, depth + 1)
    else if (entry.isFile()) yield { path, relativePath, name }
  }
}

/** Ends with what it has once the signal tells that nobody waits for it. */
export async function searchFiles(
  root: string,
  query: string,
  maxResults: number,
  isIgnored: IgnoreRule,
  signal?: AbortSignal,
): Promise<FileSearchResult[]> {
  const wanted = foldText(query)
  const results: FileSearchResult[] = []
  for await (const file of walkFiles(root, isIgnored, signal)) {
    if (results.length >= maxResults) break
    if (foldText(file.name).includes(wanted)) results.push({ ...file, matchType: 'filename' })
  }
  return results
}

const isTextFile = (name: string) =>
  name.startsWith('.') || TEXT_NAMES.has(name) || TEXT_EXTENSIONS.has(extname(name).toLowerCase())

/** Reads on only until the first matching line, in pieces, so that no large file holds up the rest. */
async function findLine(path: string, wanted: string, signal?: AbortSignal) {
  const file = await openFile(path, 'r')
  const buffer = spareBuffers.pop() ?? Buffer.allocUnsafe(READ_BYTES)
  try {
    const decoder = new TextDecoder()
    let lineNumber = 1
    let rest = ''
    while (!signal?.aborted) {
      const { bytesRead } = await readInto(file, buffer, 0, READ_BYTES, null)
      const isEnd = bytesRead < READ_BYTES
      // No text, whatever its name says.
      if (buffer.subarray(0, bytesRead).includes(0)) return null
      const piece = decoder.decode(buffer.subarray(0, bytesRead), { stream: !isEnd })
      const lastBreak = piece.lastIndexOf('\n')
      if (!isEnd && lastBreak < 0) {
        rest += piece
        if (rest.length > MAX_LINE_CHARS) return null
        continue
      }
      const block = isEnd ? rest + piece : rest + piece.slice(0, lastBreak)
      rest = isEnd ? '' : piece.slice(lastBreak + 1)
      const lines = block.split('\n')
      if (foldText(block).includes(wanted)) {
        const at = lines.findIndex((line) => foldText(line).includes(wanted))
        if (at >= 0) {
          const snippet = cutText(lines[at]!.trim(), SNIPPET_LENGTH)
          return { line: lineNumber + at, snippet }
        }
      }
      if (isEnd) return null
      lineNumber += lines.length
    }
    return null
  } finally {
    spareBuffers.push(buffer)
    await closeFile(file)
  }
}

/** The first matching line of each text file. Ends early as `searchFiles` does. */
export async function searchContent(
  root: string,
  query: string,
  maxResults: number,
  isIgnored: IgnoreRule,
  signal?: AbortSignal,
): Promise<FileSearchResult[]> {
  const wanted = foldText(query)
  const results: FileSearchResult[] = []
  const searchBatch = async (files: FoundFile[]) => {
    const found = await mapWithConcurrency(files, FILES_AT_ONCE, ({ path }) =>
      findLine(path, wanted, signal).catch(() => null),
    )
    for (const [index, match] of found.entries()) {
      if (match) results.push({ ...files[index]!, matchType: 'content', ...match })
    }
  }
  let batch: FoundFile[] = []
  for await (const file of walkFiles(root, isIgnored, signal)) {
    if (!isTextFile(file.name)) continue
    batch.push(file)
    if (batch.length < FILES_PER_BATCH) continue
    await searchBatch(batch)
    batch = []
    if (results.length >= maxResults) break
  }
  await searchBatch(batch)
  return results.slice(0, maxResults)
}
