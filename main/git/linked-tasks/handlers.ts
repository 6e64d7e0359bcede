import { isBusy } from '../../../shared/agent/activity'
import type { Broadcast } from '../../../shared/bridge/contract'
import { WHOLE_TREE_CHANGE } from '../../../shared/file-changes'
import { t } from '../../../shared/i18n'
import type {
  LinkedTaskOptions,
  RepoSetDraft,
  RepoSetMember,
  ShipRequest,
} from '../../../shared/types/git'
import { isRecord } from '../../../shared/values'
import {
  check,
  isOptionalString,
  isOptionalStringArray,
  isString,
  isStringArray,
} from '../../base/arguments'
import { handle } from '../../base/handle'
import { loadAppSettings } from '../../settings/app-settings'
import { startNewTabInBackground } from '../../workspaces/workspace-handlers'
import type { WorkspaceManager } from '../../workspaces/workspace-manager'
import { withWorkspaceRepositories } from '../workspace-lock'
import { inspectRepoFolder, isRepoSetMember, RepoSetStore } from './repo-sets'
import { shipLinkedTask } from './ship'

interface LinkedTaskHandlerDeps {
  workspaceManager: WorkspaceManager
  broadcast: Broadcast
}

function parseMember(value: unknown): RepoSetMember {
  check(
    isRepoSetMember(value),
    'Each repository needs a name, a sourcePath, and the role main or linked',
  )
  const { name, sourcePath, role } = value
  return { name, sourcePath, role }
}

function parseRepoSetDraft(value: unknown): RepoSetDraft {
  check(
    isRecord(value) &&
      isOptionalString(value.id) &&
      isString(value.name) &&
      Array.isArray(value.members),
    'A repo set needs a name and a members array',
  )
  const { id, name, members } = value
  return { ...(id !== undefined && { id }), name, members: members.map(parseMember) }
}

function parseLinkedTaskOptions(value: unknown): LinkedTaskOptions {
  check(
    isRecord(value) &&
      isString(value.setId) &&
      (value.mode === 'isolated' || value.mode === 'inPlace') &&
      isOptionalString(value.name),
    'A linked task needs a setId, the mode isolated or inPlace, and an optional name',
  )
  const { setId, mode, name } = value
  return { setId, mode, ...(name !== undefined && { name }) }
}

function parseShipRequest(value: unknown): ShipRequest {
  check(
    isRecord(value) &&
      isString(value.message) &&
      isString(value.title) &&
      isString(value.body) &&
      isRecord(value.newFiles) &&
      isOptionalStringArray(value.repos),
    'Ship all needs a message, a title, a body, a newFiles map, and an optional repos array',
  )
  const { message, title, body, repos } = value
  const newFiles = Object.entries(value.newFiles).map(([name, paths]): [string, string[]] => {
    check(isStringArray(paths), 'newFiles must map repository names to string arrays')
    return [name, paths]
  })
  const { branches = {} } = value
  check(
    isRecord(branches) && isStringArray(Object.values(branches)),
    'branches must map repository names to strings',
  )
  return {
    message,
    title,
    body,
    newFiles: Object.fromEntries(newFiles),
    branches: branches as Record<string, string>,
    ...(repos && { repos }),
  }
}

export function registerLinkedTaskHandlers({
  workspaceManager,
  broadcast,
}: LinkedTaskHandlerDeps): void {
  const sets = new RepoSetStore()
  const requireId = (id: unknown) => check(isString(id), 'workspaceId must be a string')

  handle('repo-set:list', () => sets.list())
  handle('repo-set:save', (draft) => sets.save(parseRepoSetDraft(draft)))
  handle('repo-set:delete', (id) => {
    check(isString(id), 'id must be a string')
    return sets.delete(id)
  })
  handle('repo-set:inspect-folder', (path) => {
    check(isString(path), 'path must be a string')
    return inspectRepoFolder(path)
  })

  handle('linked-task:create', async (value) => {
    const options = parseLinkedTaskOptions(value)
    const set = await sets.get(options.setId)
    const settings = await loadAppSettings()
    const workspace = await workspaceManager.createLinkedTaskWorkspace(set, options)
    // The last session of a folder that it works on in place is the project's.
    startNewTabInBackground(workspaceManager, workspace, { ...settings, resumeLastSession: false })
    return workspace
  })
  handle('linked-task:add-repo', (workspaceId, path) => {
    check(isString(workspaceId) && isString(path), 'workspaceId and path must be strings')
    return withWorkspaceRepositories(workspaceId, () =>
      workspaceManager.addRepoToLinkedTask(workspaceId, path),
    )
  })
  handle('linked-task:focus-repo', (workspaceId, name) => {
    check(isString(workspaceId) && isString(name), 'workspaceId and name must be strings')
    workspaceManager.focusLinkedRepo(workspaceId, name)
  })
  handle('linked-task:status', (workspaceId) => {
    requireId(workspaceId)
    return workspaceManager.getLinkedTaskStatus(workspaceId)
  })
  handle('linked-task:ship', async (workspaceId, value) => {
    requireId(workspaceId)
    const request = parseShipRequest(value)
    const workspace = workspaceManager.getWorkspace(workspaceId)
    if (workspace?.kind !== 'repoSet') throw new Error(t('repoSets.errors.notLinkedTask'))
    if (workspaceManager.getSessionRuntimes(workspaceId).some(isBusy)) {
      throw new Error(t('repoSets.ship.errors.agentWorking'))
    }
    const { repos } = workspace.linkedTask
    const result = await withWorkspaceRepositories(workspaceId, () =>
      shipLinkedTask([...repos], request),
    )
    if (workspaceManager.getActiveWorkspaceId() === workspaceId) {
      broadcast('event:file-change', WHOLE_TREE_CHANGE)
    }
    return result
  })
}
