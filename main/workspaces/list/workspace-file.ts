import { basename } from 'node:path'
import type { Workspace } from '../../../shared/types/workspace'
import { isRecord, parseJson } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { BackedUpFile, type Parsed } from '../../base/backed-up-file'
import type { NextFolders } from './closed-tabs'

export interface WorkspaceState {
  workspaces: Workspace[]
  activeWorkspaceId: string | null
  closedTabs: NextFolders
  movedProjects: NextFolders
}

const KINDS = ['folder', 'worktree', 'repoSet']

const hasTexts = (record: unknown, ...keys: string[]): record is Record<string, unknown> =>
  isRecord(record) && keys.every((key) => isString(record[key]))

const isLinkedTask = (task: unknown) =>
  hasTexts(task, 'setId', 'setName') &&
  Array.isArray(task.repos) &&
  task.repos.every((repo) => hasTexts(repo, 'name', 'sourcePath', 'repoRoot', 'workPath'))

const isWorkspace = (record: unknown): record is Record<string, unknown> & { path: string } =>
  hasTexts(record, 'id', 'path') &&
  (record.kind === undefined || KINDS.includes(record.kind as string)) &&
  (record.kind !== 'repoSet' || isLinkedTask(record.linkedTask))

const textsIn = (record: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(isRecord(record) ? record : {}).filter((entry): entry is [string, string] =>
      isString(entry[1]),
    ),
  )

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
    name: isString(record.name) ? record.name : basename(record.path),
    kind: record.kind ?? 'folder',
  })) as Workspace[]
  const activeWorkspaceId = isString(value.activeWorkspaceId) ? value.activeWorkspaceId : null
  const closedTabs = textsIn(value.closedTabs)
  const movedProjects = textsIn(value.movedProjects)
  return {
    content: { workspaces, activeWorkspaceId, closedTabs, movedProjects },
    isWhole: records.length === value.workspaces.length,
  }
}

export const openWorkspaceFile = (path: string): BackedUpFile<WorkspaceState> =>
  new BackedUpFile(path, parseWorkspaceState)
