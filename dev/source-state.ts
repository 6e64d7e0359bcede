import { createHash } from 'node:crypto'
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { ROOT } from './root'

/** All that the built application is made of. */
const SOURCES = [
  'bridge',
  'dev/agent',
  'locales',
  'main',
  'resources/agent-extensions/src',
  'resources/icons',
  'shared',
  'shell',
  'ui',
]
const FILES = [
  'bin/file-threads.js',
  'bin/sandbox.js',
  'dev/build.ts',
  'dev/speech-runtime.ts',
  'package.json',
  'package-lock.json',
]

/** Differs after any change of them. */
export function readSourceState(): string {
  const inFolders = SOURCES.flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).map((name) =>
      join(folder, name),
    ),
  )
  const hash = createHash('sha256')
  for (const path of [...FILES, ...inFolders.sort()]) {
    // An editor's lock is a link into nothing, and its other files come and go.
    const stats = statSync(join(ROOT, path), { throwIfNoEntry: false })
    if (stats) hash.update(`${path} ${stats.size} ${stats.mtimeMs}\n`)
  }
  return hash.digest('hex')
}
