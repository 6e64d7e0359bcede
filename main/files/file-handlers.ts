/*
 * Connects the page's file and git requests to the file service of a workspace. Each handler first
 * checks the types of what it was sent, then looks up the service at that moment, so a change of
 * workspace takes effect with the next request. Without a workspace, views such as status and
 * branch answer with something empty, while the rest throws. The only state kept here is the
 * running search of each input field.
 */
import { isBusy } from '../../shared/agent/activity'
import { t } from '../../shared/i18n'
import { pathsEqual } from '../../shared/paths'
import type { FileSearchResult } from '../../shared/types/files'
import { isRecord } from '../../shared/values'
import { check, isString, isStringArray } from '../base/arguments'
import { handle } from '../base/handle'
import { withWorkspaceRepositories } from '../git/workspace-lock'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { readAttachment } from './attachments'
import type { FileService } from './file-service'

interface FileHandlerDeps {
  workspaceManager: WorkspaceManager
  approvedAttachmentPaths: ReadonlySet<string>
}

/**
 * A value of the wrong type counts as left out; it is not refused.
 */
const optionalText = (value: unknown) => (isString(value) ? value : undefined)

/** The page names no folder: a request goes to the workspace that it names, or else the active one. */
export function registerFileHandlers({
  workspaceManager,
  approvedAttachmentPaths,
}: FileHandlerDeps): void {
  // Turns a missing service into an error that the user can read.
  const requireService = (service: FileService | null): FileService => {
    if (!service) throw new Error(t('errors.workspace.noneActive'))
    return service
  }
  const active = () => requireService(workspaceManager.getActiveFileService())
  /** During quick changes of project, the page and we may differ on which is the active one. */
  const serviceOf = (workspaceId: unknown) =>
    isString(workspaceId)
      ? requireService(workspaceManager.getFileService(workspaceId))
      : workspaceManager.getActiveFileService()

  // Holds at most one running search for each field, by the field's id.
  const searches = new Map<string, AbortController>()
  /** What was typed in a field before would hold up the search for what is there now. */
  async function searchFrom(
    fieldId: unknown,
    search: (signal?: AbortSignal) => Promise<FileSearchResult[]>,
  ): Promise<FileSearchResult[]> {
    // Without a field there is nothing to replace, so this search gets no signal and can't be
    // aborted from here.
    if (!isString(fieldId)) return search()
    searches.get(fieldId)?.abort()
    const latest = new AbortController()
    searches.set(fieldId, latest)
    try {
      return await search(latest.signal)
    } finally {
      // An aborted search may end after its successor has started. If "le" then removed the entry
      // of "leaf", the next key typed would find nothing to abort.
      if (searches.get(fieldId) === latest) searches.delete(fieldId)
    }
  }

  handle('file:tree', (maxDepth) =>
    active().getFileTree(typeof maxDepth === 'number' ? maxDepth : undefined),
  )
  handle('file:search', (query, fieldId) => {
    check(isString(query), 'query must be a string')
    // The service is looked up inside the search, so a missing workspace also passes through the
    // cleanup there.
    return searchFrom(fieldId, (signal) => active().searchFiles(query, undefined, signal))
  })
  handle('file:search-content', (query, fieldId) => {
    check(isString(query), 'query must be a string')
    return searchFrom(fieldId, (signal) => active().searchContent(query, undefined, signal))
  })
  handle('file:read', (filePath) => {
    check(isString(filePath), 'filePath must be a string')
    return active().readFileContent(filePath)
  })
  handle('file:read-attachment', (filePath) => {
    check(isString(filePath), 'filePath must be a string')
    // The panel's root is taken anew for each request, as it changes with the active workspace.
    return readAttachment(filePath, workspaceManager.getActivePanelRoot(), approvedAttachmentPaths)
  })
  handle('file:write', async (filePath, content) => {
    check(isString(filePath), 'filePath must be a string')
    check(isString(content), 'content must be a string')
    await active().writeFileContent(filePath, content)
    return { ok: true }
  })
  handle('file:diff', (filePath) => active().getFileDiff(optionalText(filePath)))
  handle('file:staged-diff', (filePath) => active().getStagedDiff(optionalText(filePath)))
  handle('file:shown-changes', async (isStaged, known, workspaceId) => {
    check(typeof isStaged === 'boolean', 'isStaged must be a boolean')
    // A named workspace that is unknown has thrown by now; this covers the case of no active one.
    const service = requireService(serviceOf(workspaceId))
    const [changes, gitPrefix, { path: folder }] = await Promise.all([
      service.getShownChanges(isStaged, optionalText(known)),
      service.getGitPrefix(),
      // Fails for a folder that is gone, which would else seem to have no changes.
      service.getFileTree(0),
    ])
    // The folder goes along so that the page can send it back when it discards a change, where it
    // is compared with the service's own.
    return { ...changes, folder, gitPrefix }
  })
  handle('file:discard-diff', async (target, patches) => {
    check(
      isRecord(target) &&
        isString(target.workspaceId) &&
        isString(target.folder) &&
        isStringArray(patches) &&
        patches.length > 0,
      'workspaceId, folder and non-empty string patches are required',
    )
    const { workspaceId, folder } = target
    // No falling back to the active workspace here: a discard changes files, so it must reach the
    // workspace that was named or fail.
    const service = requireService(workspaceManager.getFileService(workspaceId))
    // Another repository of the same task may hold the very same change.
    check(pathsEqual(service.workspacePath, folder), t('diff.discard.stale'))
    // One busy session of this workspace is enough to refuse, since its agent may be writing the
    // same files.
    const isAgentBusy = workspaceManager.getSessionRuntimes(workspaceId).some(isBusy)
    check(!isAgentBusy, t('diff.discard.agentWorking'))
    // The discard runs under the workspace's repository lock, after all checks have passed.
    await withWorkspaceRepositories(workspaceId, () => service.discardFileDiff(patches))
  })
  handle('file:watch-demand', (demanded) => {
    check(typeof demanded === 'boolean', 'demanded must be a boolean')
    workspaceManager.setFileWatchDemand(demanded)
    // Tells whether a workspace is really watched, not what was asked for: a demand without a
    // workspace gives false.
    return { watching: workspaceManager.getWatchedWorkspaceId() !== null }
  })

  // The entries become a plain object, and no active workspace gives an empty one. A workspace
  // that is named but unknown still throws.
  handle('git:status', async (workspaceId) =>
    Object.fromEntries((await serviceOf(workspaceId)?.getGitStatus()) ?? []),
  )
  // The fallback has the shape of a real answer, so the page needs no separate case for having no
  // workspace.
  handle(
    'git:status-changes',
    (known, workspaceId) =>
      serviceOf(workspaceId)?.getGitStatusChanges(optionalText(known)) ?? {
        version: '',
        value: {},
      },
  )
  // Null stands for no active workspace as well as for a service that reports no branch.
  handle(
    'git:branch',
    async () => (await workspaceManager.getActiveFileService()?.getGitBranch()) ?? null,
  )
  handle('git:prefix', (workspaceId) => requireService(serviceOf(workspaceId)).getGitPrefix())
}
