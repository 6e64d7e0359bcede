import { relative } from 'node:path'
import { isPathWithin } from '../base/confinement'

// The agents name a project's session folder after the project's path. To find
// a project's sessions, these rules must match theirs to the letter.

const SESSION_ARTIFACT_DIR_RE = /^\d{4}-\d{2}-\d{2}T[\d-]+Z_[0-9a-fA-F-]{36}$/
const QOR_HOME_DIR_PREFIX = '-'
const QOR_TMP_DIR_PREFIX = '-tmp'

export const isSessionArtifactDir = (name: string): boolean => SESSION_ARTIFACT_DIR_RE.test(name)

const dashed = (path: string) => path.replace(/[/\\:]/g, '-')

export function sanitizePath(projectPath: string): string {
  return `--${dashed(projectPath.replace(/^[/\\]/, ''))}--`
}

function qorPrefixedDirName(prefix: string, relativePath: string): string {
  if (!relativePath) return prefix
  return `${prefix}${prefix.endsWith('-') ? '' : '-'}${dashed(relativePath)}`
}

/** All three paths must be real paths, links followed. */
export function qorSessionDirName(projectPath: string, homeDir: string, tmpDir: string): string {
  if (isPathWithin(projectPath, homeDir)) {
    return qorPrefixedDirName(QOR_HOME_DIR_PREFIX, relative(homeDir, projectPath))
  }
  if (isPathWithin(projectPath, tmpDir)) {
    return qorPrefixedDirName(QOR_TMP_DIR_PREFIX, relative(tmpDir, projectPath))
  }
  return sanitizePath(projectPath)
}

/** The way back, as far as there is one: a dash of the real path comes back as a separator. */
export function desanitizeSessionDir(name: string): string {
  if (!name.startsWith('--') || !name.endsWith('--')) return name
  const pieces = name.slice(2, -2).split('-')
  const [drive = '', gap, ...rest] = pieces
  if (gap === '' && /^[a-zA-Z]$/.test(drive)) {
    return `${drive.toUpperCase()}:\\${rest.filter(Boolean).join('\\')}`
  }
  return `/${pieces.filter(Boolean).join('/')}`
}
