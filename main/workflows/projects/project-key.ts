import { createHash } from 'node:crypto'
import { basename, resolve } from 'node:path'

// The workflows extension files a project's runs under this key: the rule must match its own.

export const WORKFLOW_PROJECT_KEY_RE = /^[a-z0-9._-]{1,60}-[0-9a-f]{12}$/
const HASH_DIGITS = 12
const MAX_NAME_CHARS = 48

function sanitizeProjectName(name: string): string {
  const plain = name.toLowerCase().replace(/[^a-z0-9._-]+/g, '-')
  return plain.replace(/^-+|-+$/g, '').slice(0, MAX_NAME_CHARS) || 'project'
}

export function workflowProjectKey(path: string): string {
  const folder = resolve(path)
  const hash = createHash('sha256').update(folder).digest('hex').slice(0, HASH_DIGITS)
  return `${sanitizeProjectName(basename(folder))}-${hash}`
}

export const slugFromProjectKey = (key: string): string => key.slice(0, -HASH_DIGITS - 1) || key
