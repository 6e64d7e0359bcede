/*
 * Decides whether a piece of inline code looks like a file path, and opens the file it means in
 * the preview. The first decision is made from the text and the active workspace alone, without a
 * look at the disk. On opening, an absolute path inside the workspace goes straight to the
 * preview, while a relative one is searched for by its name and then matched by its place.
 */
import { pathGroupKey } from '../../../shared/paths'
import type { FileSearchResult } from '../../../shared/types/files'
import { openFilePreview, type PreviewFile } from '../../commands/open-file-preview'
import { useAppStore } from '../../store'

const FILE_EXTENSIONS = new Set(
  (
    'astro avif bash bat bmp c cc cfg cjs clj cmake conf cpp cs css csv cts cxx dart diff env ex ' +
    'exs fish gif go gradle graphql h hpp hs htm html ico ini ipynb java jpeg jpg js json json5 ' +
    'jsonc jsonl jsx kt kts less lock log lua m md mdx mjs ml mts nix patch php pl png prisma ' +
    'properties proto ps1 py r rb rs rst sass scala scss sh sql svelte svg swift tex tf toml ts ' +
    'tsx txt vue webp xml yaml yml zig zsh'
  ).split(' '),
)

const FILE_PATH = /^(?:[A-Za-z]:)?[\w./\\-]+\.([A-Za-z0-9]+)$/

const slashed = (path: string) => path.replaceAll('\\', '/')
/**
 * Expects forward slashes, so `slashed` or `normalize` has to run first.
 */
const isAbsolutePath = (path: string) => /^(?:\/|[A-Za-z]:\/)/.test(path)
const normalize = (path: string) => slashed(path).replace(/^\.\//, '')

function isInsideWorkspace(path: string): boolean {
  const { activeWorkspace } = useAppStore.getState()
  if (!activeWorkspace || path.split('/').includes('..')) return false
  const folder = pathGroupKey(slashed(activeWorkspace.path))
  // The slash behind the folder keeps `/work/application` from counting as inside `/work/app`.
  return pathGroupKey(path).startsWith(`${folder}/`)
}

/** Whether a piece of inline code names a file that the preview can show. */
export function looksLikeFilePath(text: string): boolean {
  const trimmed = text.trim()
  const extension = FILE_PATH.exec(trimmed)?.[1]
  if (!extension || !FILE_EXTENSIONS.has(extension.toLowerCase())) return false
  const path = slashed(trimmed)
  return !isAbsolutePath(path) || isInsideWorkspace(path)
}

/** The file meant, by its place first, then by its name. */
export function chooseFile(
  path: string,
  results: FileSearchResult[],
): FileSearchResult | undefined {
  const wanted = normalize(path)
  const base = wanted.split('/').at(-1)!.toLowerCase()
  const places = results.map(({ relativePath }) => normalize(relativePath))
  // A lookup that finds nothing gives index -1, and `results[-1]` is undefined, so `??` goes on to
  // the next, looser match. The exact place has to come first: for `b/index.ts` an earlier
  // `x/b/index.ts` would otherwise win. Without results the answer is undefined.
  return (
    results[places.indexOf(wanted)] ??
    results[places.findIndex((place) => place.endsWith(`/${wanted}`))] ??
    results.find(({ name }) => name.toLowerCase() === base) ??
    results[0]
  )
}

/** The search answers no more than this many files, and many share a name such as "index.ts". */
const SEARCH_LIMIT = 50

async function findFile(path: string, name: string): Promise<PreviewFile | undefined> {
  const found = await window.vellDesktop.files.search(name)
  const [first] = found
  if (first && found.length >= SEARCH_LIMIT) {
    // The root keeps its final separator, so `path` can be added to it as it is.
    const root = first.path.slice(0, -first.relativePath.length)
    const { exists, isDirectory } = await window.vellDesktop.system.pathKind(root + path)
    if (exists && !isDirectory) return { name, path: root + path, relativePath: path }
  }
  return chooseFile(path, found)
}

export async function openFileFromChat(text: string): Promise<void> {
  const given = text.trim()
  const path = normalize(given)
  const base = path.split('/').at(-1)
  // Empty for a blank text or one that ends in a slash.
  if (!base) return
  try {
    if (isAbsolutePath(path)) {
      // This also makes sure that there is an active workspace, on which the next line relies.
      if (!isInsideWorkspace(path)) return
      const root = useAppStore.getState().activeWorkspace!.path
      // With the root `/work/app` of 9 characters, the cut at 10 turns `/work/app/src/a.ts` into
      // `src/a.ts`.
      const relativePath = path.slice(slashed(root).replace(/\/$/, '').length + 1)
      await openFilePreview({ name: base, path: given, relativePath })
      return
    }
    const file = await findFile(path, base)
    if (file) await openFilePreview(file)
  } catch {
    // A file that can't be found or shown leaves the view as it was.
  }
}
