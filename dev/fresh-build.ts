import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { BUILD_RECORD, ROOT } from './root'

/** All that the built application is made of. */
const SOURCES = [
  'bridge',
  'dev/agent',
  'locales',
  'main',
  'resources/agent-extensions/src',
  'shared',
  'shell',
  'ui',
]
const FILES = ['dev/build.ts', 'dev/speech-runtime.ts', 'package.json', 'package-lock.json']

function readState(): string {
  const inFolders = SOURCES.flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).map((name) =>
      join(folder, name),
    ),
  )
  const hash = createHash('sha256')
  for (const path of [...FILES, ...inFolders.sort()]) {
    const { size, mtimeMs } = statSync(join(ROOT, path))
    hash.update(`${path} ${size} ${mtimeMs}\n`)
  }
  return hash.digest('hex')
}

/** Builds the application in the checkout, unless nothing has changed since the last time. */
export async function buildIfChanged(): Promise<void> {
  const record = join(ROOT, 'dist', BUILD_RECORD)
  const state = readState()
  if (existsSync(record) && readFileSync(record, 'utf8') === state) return
  // The bundler takes longer to load than all the rest of a start.
  const { buildApplication } = await import('./build')
  await buildApplication()
  writeFileSync(record, state)
}
