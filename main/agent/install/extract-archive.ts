import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join, posix } from 'node:path'
import { mapWithConcurrency } from '../../base/map-with-concurrency'
import { readTarEntries, type TarEntry, unpackGzip } from './tar-archive'

const EXTRACTION_CONCURRENCY = 32

/** Where an entry goes below the target folder; null when it may go nowhere. */
export function archivePathForInstall(name: string): string | null {
  const path = posix.normalize(name.replaceAll('\\', '/').replace(/^\.\//, ''))
  if (path.startsWith('/') || /^[a-z]:/i.test(path)) return null
  const parts = path.split('/').filter((part) => part && part !== '.')
  if (parts.includes('..')) return null
  return parts.slice(1).join('/') || null
}

interface Plan {
  folders: string[]
  files: [path: string, entry: TarEntry][]
}

/** Reads the archive to its end, so that a damaged or oversized one fails before anything is written. */
function planExtraction(tar: Buffer, targetDir: string): Plan {
  const folders = new Set([targetDir])
  const files = new Map<string, TarEntry>()
  for (const entry of readTarEntries(tar)) {
    const relative = archivePathForInstall(entry.path)
    if (!relative) continue
    const path = join(targetDir, relative)
    if (entry.type === 'directory') {
      folders.add(path)
    } else {
      folders.add(dirname(path))
      files.set(path, entry)
    }
  }
  return { folders: [...folders], files: [...files] }
}

/** Unpacks a gzipped tar archive without its top folder; answers the number of files written. */
export async function extractTarGz(archive: Uint8Array, targetDir: string): Promise<number> {
  const { folders, files } = planExtraction(await unpackGzip(archive), targetDir)
  for (const folder of folders) await mkdir(folder, { recursive: true })
  await mapWithConcurrency(files, EXTRACTION_CONCURRENCY, ([path, { data, mode }]) =>
    writeFile(path, data!, { mode }),
  )
  return files.length
}
