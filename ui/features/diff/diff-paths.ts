import { pathGroupKey } from '../../../shared/paths'
import type { DiffFile } from './diff-files'

const slashed = (path: string) => path.replaceAll('\\', '/')
const withoutEnd = (path: string) => path.replace(/[\\/]+$/, '')

/** Null for a file outside the folder, whose place inside its repository the prefix names. */
export function workspaceRelativeDiffPath(repoPath: string, gitPrefix: string): string | null {
  const path = slashed(repoPath)
  const prefix = withoutEnd(slashed(gitPrefix))
  if (!prefix) return path
  return path.startsWith(`${prefix}/`) ? path.slice(prefix.length + 1) : null
}

export function openableDiffPath(
  { paths, isDeleted }: Pick<DiffFile, 'paths' | 'isDeleted'>,
  gitPrefix: string,
): string | null {
  return paths && !isDeleted ? workspaceRelativeDiffPath(paths.newPath, gitPrefix) : null
}

export function joinWorkspacePath(workspacePath: string, relativePath: string): string {
  const separator = workspacePath.includes('\\') ? '\\' : '/'
  return withoutEnd(workspacePath) + separator + relativePath.replace(/[\\/]/g, separator)
}

const ABSOLUTE = /^(?:[A-Za-z]:)?[\\/]/

/** The same for all spellings of a path, which may start from the workspace's folder. */
export function fileKey(path: string, workspacePath: string): string {
  const kept: string[] = []
  for (const part of slashed(ABSOLUTE.test(path) ? path : `${workspacePath}/${path}`).split('/')) {
    if (part === '..') kept.pop()
    else if (part && part !== '.') kept.push(part)
  }
  return pathGroupKey(kept.join('/'))
}
