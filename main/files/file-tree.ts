import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { FileTreeNode } from '../../shared/types/files'
import type { IgnoreRule } from './ignore-rules'

const byName = new Intl.Collator()

const isSystemError = (error: unknown) =>
  typeof (error as NodeJS.ErrnoException | null)?.code === 'string'

async function listTreeEntries(folder: string, depth: number, isIgnored: IgnoreRule) {
  let entries: Dirent[]
  try {
    entries = await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if (isSystemError(error)) return []
    throw error
  }
  return entries
    .filter(({ name }) => !isIgnored(name, depth))
    .sort(
      (a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || byName.compare(a.name, b.name),
    )
}

/** Null for a link that leads nowhere. */
async function isFolder(path: string, entry: Dirent): Promise<boolean | null> {
  if (!entry.isSymbolicLink()) return entry.isDirectory()
  try {
    return (await stat(path)).isDirectory()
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
  const listChildren = async (folder: string, relativePath: string, depth: number) => {
    if (depth >= maxDepth) return []
    const entries = await listTreeEntries(folder, depth, isIgnored)
    const nodes = await Promise.all(
      entries.map(async (entry): Promise<FileTreeNode | null> => {
        const { name } = entry
        const path = join(folder, name)
        const below = relativePath ? `${relativePath}/${name}` : name
        const hasChildren = await isFolder(path, entry)
        if (hasChildren === null) return null
        if (!hasChildren) return { name, path, relativePath: below, type: 'file' }
        const children = await listChildren(path, below, depth + 1)
        return { name, path, relativePath: below, type: 'directory', children }
      }),
    )
    return nodes.filter((node) => node !== null)
  }

  const node = { name: basename(root), path: root, relativePath: '' }
  if (!(await stat(root)).isDirectory()) return { ...node, type: 'file' }
  return { ...node, type: 'directory', children: await listChildren(root, '', 0) }
}
