import { t } from '../../shared/i18n'
import { check, isString } from '../base/arguments'
import { handle } from '../base/handle'
import { controlRun } from './control'
import { resolveWorkflowWorkspaces } from './projects/workflow-workspaces'
import type { WorkflowServices } from './run-owners'
import { getWorkflowRun } from './runs/run-detail'
import { listWorkflowRuns } from './runs/run-list'
import { setWorkflowPersistence } from './settings'

/** The runs of the agents' workflows extension, in every project that has any. */
export function registerWorkflowHandlers(services: WorkflowServices): void {
  const { workspaceManager } = services
  const workflowWorkspaces = () => resolveWorkflowWorkspaces(workspaceManager.getWorkspaces())
  const findWorkspace = async (workspaceId: string) =>
    (await workflowWorkspaces()).find(({ id }) => id === workspaceId)

  handle('workflow:list', async () => listWorkflowRuns(await workflowWorkspaces()))

  handle('workflow:get-run', async (workspaceId, runId) => {
    check(isString(workspaceId) && isString(runId), 'workspaceId and runId must be strings')
    const workspace = await findWorkspace(workspaceId)
    if (!workspace) throw new Error(t('errors.workspace.notFoundPlain'))
    const run = await getWorkflowRun(workspace, runId)
    if (!run) throw new Error(t('errors.workflow.runNotFound'))
    return run
  })

  handle('workflow:control', async (workspaceId, runId, action) => {
    check(
      isString(workspaceId) && isString(runId) && (action === 'stop' || action === 'resume'),
      'workspaceId, runId and action are required',
    )
    const workspace = await findWorkspace(workspaceId)
    const reason = workspace ? await controlRun(services, workspace, runId, action) : 'no-vell'
    return reason
      ? { action, runId, ok: false, reason }
      : { action, runId, ok: true, dispatched: true }
  })

  handle('workflow:set-persistence', (enabled) => {
    check(typeof enabled === 'boolean', 'enabled must be a boolean')
    return setWorkflowPersistence(enabled)
  })
}
