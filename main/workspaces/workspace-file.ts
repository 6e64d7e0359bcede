import { basename } from 'node:path'
import type { Workspace } from '../../shared/types/workspace'
import { isRecord, parseJson } from '../../shared/values'
import { isString } from '../base/arguments'
import { BackedUpFile, type Parsed } from '../base/backed-up-file'

export interface WorkspaceState {
  workspaces: Workspace[]
  activeWorkspaceId: string | null
}

function isWorkspace(record: unknown): record is Workspace {
  return (
    isRecord(record) &&
    isString(record.id) &&
    isString(record.path) &&
    (record.kind !== 'repoSet' ||
      (isRecord(record.linkedTask) && Array.isArray(record.linkedTask.repos)))
  )
}

function parseWorkspaceState(text: string): Parsed<WorkspaceState> | undefined {
  let value: unknown
  try {
    value = parseJson(text)
  } catch {
    return undefined
  }
  if (!isRecord(value) || !Array.isArray(value.workspaces)) return undefined
  const records = value.workspaces.filter(isWorkspace)
  const workspaces = records.map((record) => ({
    ...record,
    name: record.name ?? basename(record.path),
    kind: record.kind ?? 'folder',
  })) as Workspace[]
  const activeWorkspaceId = isString(value.activeWorkspaceId) ? value.activeWorkspaceId : null
  return {
    content: { workspaces, activeWorkspaceId },
    isWhole: records.length === value.workspaces.length,
  }
}

export const openWorkspaceFile = (path: string): BackedUpFile<WorkspaceState> =>
  new BackedUpFile(path, parseWorkspaceState)
