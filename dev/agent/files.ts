import { readdir, readFile, stat } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'

const SKIPPED = new Set(['.git', 'node_modules'])
const MAX_SEARCHED_BYTES = 1024 * 1024

/** The files below a folder, parents first, without what git and npm keep there. */
export async function* walk(folder: string, signal: AbortSignal): AsyncGenerator<string> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  signal.throwIfAborted()
  const folders: string[] = []
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isFile()) yield path
    else if (entry.isDirectory() && !SKIPPED.has(entry.name)) folders.push(path)
  }
  for (const path of folders) yield* walk(path, signal)
}

/** The text of a file that is worth a search, else nothing. */
export async function searchable(path: string): Promise<string | null> {
  const { size } = await stat(path)
  if (size > MAX_SEARCHED_BYTES) return null
  const text = await readFile(path, 'utf8')
  return text.includes('\0') ? null : text
}

const asPosix = (path: string) => path.split(sep).join('/')

const GLOB_PARTS: Record<string, string> = {
  '**/': '(?:.*/)?',
  '**': '.*',
  '*': '[^/]*',
  '?': '[^/]',
}

function globToRegExp(glob: string): RegExp {
  const source = glob.replace(/\*\*\/|\*\*|[*?]|[\\^$+.()|[\]{}]/g, (part) => {
    return GLOB_PARTS[part] ?? `\\${part}`
  })
  return new RegExp(`^${source}$`, 'i')
}

/** Whether a pattern names a file: by its path when it holds a slash, else by its name. */
export function isNamed(path: string, root: string, pattern: string): boolean {
  const way = asPosix(relative(root, path))
  const glob = /[*?]/.test(pattern) ? pattern : `*${pattern}*`
  return globToRegExp(glob).test(glob.includes('/') ? way : (way.split('/').at(-1) ?? way))
}
