import { randomUUID } from 'node:crypto'
import { type FileHandle, open, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { appLog } from './app-log'
import { type RunOptions, type RunResult, runProcess } from './run-process'

type Options = Pick<RunOptions, 'cwd' | 'env' | 'input'> & { maxOutputBytes: number }

/** The file loses its name at once, so it is gone with its last user, whoever that is. */
async function openPrivateFile(flags: 'wx+' | 'ax+'): Promise<FileHandle> {
  const path = join(tmpdir(), `vell-desktop-stream-${randomUUID()}`)
  const file = await open(path, flags, 0o600)
  await rm(path).catch(() => {})
  return file
}

const closeAll = (files: FileHandle[]) => Promise.allSettled(files.map((file) => file.close()))

/** On Windows, Git's shell takes a file that was opened for appending as read-only. */
const outputFlags = () => (process.platform === 'win32' ? 'wx+' : 'ax+')

async function openStreams(input: string | Uint8Array = ''): Promise<FileHandle[]> {
  const files: FileHandle[] = []
  try {
    for (const flags of ['wx+', outputFlags(), outputFlags()] as const) {
      files.push(await openPrivateFile(flags))
    }
    // With a position the file's own stays at its start, where the child begins to read.
    const bytes = Buffer.from(input)
    const { bytesWritten } = await files[0]!.write(bytes, 0, bytes.length, 0)
    if (bytesWritten < bytes.length) throw new Error('no room for the input')
    return files
  } catch (error) {
    await closeAll(files)
    throw error
  }
}

async function readEnd(file: FileHandle, limit: number): Promise<string> {
  const { size } = await file.stat()
  const length = Math.min(size, limit)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length)
  return buffer.toString('utf8', 0, bytesRead)
}

/**
 * For a program that must run to its end also when the application quits. Pipes would close then:
 * it would get half of its input, and die at its next word. Keeps the end of a long output.
 */
export async function runWithoutPipes(
  file: string,
  args: string[],
  { input, ...options }: Options,
): Promise<RunResult> {
  const streams = await openStreams(input).catch((error) => {
    appLog.warn('app', `No temporary files for ${file}, which gets pipes instead`, error)
  })
  if (!streams) return runProcess(file, args, { ...options, input, outlivesApp: true })
  try {
    const handles = streams.map(({ fd }) => fd)
    const result = await runProcess(file, args, { ...options, handles, outlivesApp: true })
    const [stdout = '', stderr = ''] = await Promise.all(
      streams.slice(1).map((stream) => readEnd(stream, options.maxOutputBytes)),
    )
    return { ...result, stdout, stderr }
  } finally {
    await closeAll(streams)
  }
}
