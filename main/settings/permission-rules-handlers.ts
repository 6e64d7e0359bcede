import { t } from '../../shared/i18n'
import { PERMISSION_RULES_FILE_NAME } from '../../shared/settings/permission-rules'
import type { Workspace } from '../../shared/types/workspace'
import { check, isOptionalString } from '../base/arguments'
import { chooseExportPath, chooseFile, writeExport } from '../base/file-dialogs'
import { failure, handle } from '../base/handle'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import {
  buildWorkspaceRulesStatus,
  checkedRules,
  formatRules,
  getGlobalPermissionRulesPath,
  importRules,
  readRules,
  removeWorkspaceRules,
  saveRules,
  saveWorkspaceRules,
  workspaceRulesPath,
} from './permission-rules'
import { workspaceTrustStore } from './workspace-trust'

const attempt = <Answer>(work: () => Promise<Answer>) => work().catch(failure)

function checkScope(scope: unknown): void {
  check(scope === 'global' || scope === 'workspace', 'scope must be "global" or "workspace"')
}

const rulesFile = (purpose: 'importTitle' | 'exportTitle') => ({
  title: t(`dialogs.permissionRules.${purpose}`),
  name: t('dialogs.permissionRules.fileFilterName'),
})

export function registerPermissionRulesHandlers({
  workspaceManager,
  applyTrust,
}: {
  workspaceManager: WorkspaceManager
  /** Agents learn at their start which folders are trusted. */
  applyTrust: () => Promise<void>
}): void {
  const activeFolder = () => workspaceManager.getActiveWorkspace()?.path ?? null
  /** By the time a request arrives, another workspace may be the active one. */
  const workspaceAt = (folder: unknown): Workspace => {
    check(isOptionalString(folder), 'folder must be a string')
    if (folder === undefined) return workspaceManager.requireActiveWorkspace()
    const workspace = workspaceManager.getWorkspaces().find(({ path }) => path === folder)
    if (!workspace) throw new Error(t('errors.workspace.notFoundPlain'))
    return workspace
  }

  /** Each repository of a linked task is trusted by itself. */
  const workspaceWith = (folder: string | undefined): Workspace =>
    workspaceManager
      .getWorkspaces()
      .find(
        (workspace) =>
          workspace.kind === 'repoSet' &&
          workspace.linkedTask.repos.some(({ workPath }) => workPath === folder),
      ) ?? workspaceAt(folder)

  handle('permission-rules:get', (scope, named) =>
    attempt(async () => {
      checkScope(scope)
      const folder = named === undefined ? activeFolder() : workspaceAt(named).path
      const workspacePath = folder && workspaceRulesPath(folder)
      const path = scope === 'global' ? getGlobalPermissionRulesPath() : workspacePath
      return { ok: true, ...(await readRules(path)) }
    }),
  )

  handle('permission-rules:set', (scope, rules, folder, basis) =>
    attempt(async () => {
      checkScope(scope)
      const edit = { rules: checkedRules(rules), basis: basis && checkedRules(basis) }
      if (scope === 'global') await saveRules(getGlobalPermissionRulesPath(), edit)
      else await saveWorkspaceRules(workspaceAt(folder).path, edit)
      return { ok: true }
    }),
  )

  handle('permission-rules:import', () =>
    attempt(async () => {
      const path = await chooseFile(rulesFile('importTitle'))
      if (!path) return { ok: false, canceled: true }
      return { ok: true, rules: await importRules(path) }
    }),
  )

  handle('permission-rules:export', (rules) =>
    attempt(async () => {
      const content = formatRules(rules)
      const path = await chooseExportPath(rulesFile('exportTitle'), PERMISSION_RULES_FILE_NAME)
      if (!path) return { ok: false, canceled: true }
      await writeExport(path, content, 'permission rules')
      return { ok: true }
    }),
  )

  handle('permission-rules:workspace-status', (ofPanels) =>
    buildWorkspaceRulesStatus(
      ofPanels === true ? workspaceManager.getActivePanelRoot() : activeFolder(),
    ),
  )

  handle('permission-rules:set-workspace-trust', async (trusted, folder) => {
    check(typeof trusted === 'boolean', 'trusted must be a boolean')
    const workspace = workspaceWith(folder)
    const path = folder ?? workspace.path
    if (trusted !== workspaceTrustStore.isTrusted(path)) {
      await (trusted ? workspaceTrustStore.trust(path) : workspaceTrustStore.revoke(path))
      await applyTrust()
    }
    return buildWorkspaceRulesStatus(path)
  })

  handle('permission-rules:remove-workspace', (folder) =>
    attempt(async () => {
      await removeWorkspaceRules(workspaceAt(folder).path)
      return { ok: true }
    }),
  )
}
