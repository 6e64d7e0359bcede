import type { Dirent } from 'node:fs'
import { readdir, realpath, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { FileTreeNode } from '../../shared/types/files'
import { isPathInsideWorkspace } from '../base/confinement'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import type { IgnoreRule } from './ignore-rules'

/** All at once, a large project would hold up everything else. */
const FOLDERS_AT_ONCE = 8

type FolderNode = FileTreeNode & { children: FileTreeNode[] }

const byName = new Intl.Collator()

const isSystemError = (error: unknown) =>
  typeof (error as NodeJS.ErrnoException | null)?.code === 'string'

async function listTreeEntries(folder: string, depth: number, isIgnored: IgnoreRule) {
  let entries: Dirent[]
  try {
    entries = await readdir(folder, { withFileTypes: true })
  } catch (error) {
    // Below the workspace's own folder, one that can't be read is an empty one.
    if (depth > 0 && isSystemError(error)) return []
    throw error
  }
  return entries
    .filter(({ name }) => !isIgnored(name, depth))
    .sort(
      (a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || byName.compare(a.name, b.name),
    )
}

/** Null for a link that leads nowhere. Of a folder outside the workspace nothing more is shown. */
async function followLink(link: string, root: string) {
  try {
    if (!(await stat(link)).isDirectory()) return { isFolder: false, isShown: false }
    const [target, realRoot] = await Promise.all([realpath(link), realpath(root)])
    const isShown = target === realRoot || isPathInsideWorkspace(realRoot, target)
    return { isFolder: true, isShown }
  } catch (error) {
    if (isSystemError(error)) return null
    throw error
  }
}

export async function buildTree(
  root: string,
  maxDepth: number,
  isIgnored: IgnoreRule,
): Promise<FileTreeNode> {
  /** Answers the folders among what it found. */
  const fill = async (folder: FolderNode, depth: number): Promise<FolderNode[]> => {
    const folders: FolderNode[] = []
    for (const entry of await listTreeEntries(folder.path, depth, isIgnored)) {
      const { name } = entry
      const path = join(folder.path, name)
      const relativePath = folder.relativePath ? `${folder.relativePath}/${name}` : name
      const isFolder = entry.isDirectory()
      const kind = entry.isSymbolicLink()
        ? await followLink(path, root)
        : { isFolder, isShown: isFolder }
      if (!kind) continue
      if (kind.isFolder) {
        const below: FolderNode = { name, path, relativePath, type: 'directory', children: [] }
        folder.children.push(below)
        if (kind.isShown) folders.push(below)
      } else {
        folder.children.push({ name, path, relativePath, type: 'file' })
      }
    }
    return folders
  }

  const node = { name: basename(root), path: root, relativePath: '' }
  if (!(await stat(root)).isDirectory()) return { ...node, type: 'file' }
  const tree: FolderNode = { ...node, type: 'directory', children: [] }
  let level = [tree]
  for (let depth = 0; depth < maxDepth && level.length > 0; depth++) {
    level = (
      await mapWithConcurrency(level, FOLDERS_AT_ONCE, (folder) => fill(folder, depth))
    ).flat()
  }
  return tree
}
