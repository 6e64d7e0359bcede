/*
 * Connects three council requests to the code that serves them: finding the installed agents,
 * running the consultants and running the arbiter. A run or arbiter payload is parsed first, then
 * its workspace is turned into a folder, and only then does a round start. While a round runs, its
 * text goes out through one shared broadcast, and the finished result is the handler's return
 * value.
 */
import type { Broadcast } from '../../shared/bridge/contract'
import { t } from '../../shared/i18n'
import type { CouncilMemberId } from '../../shared/types/settings'
import { check } from '../base/arguments'
import { handle } from '../base/handle'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { detectAgents } from './locate'
import { parseArbiterPayload, parseRunPayload } from './payloads'
import { runArbiter, runConsultants } from './rounds'
import { defaultSpawnConsultant as spawnConsultant } from './spawn-consultant'

interface CouncilHandlerDeps {
  workspaceManager: Pick<WorkspaceManager, 'getActiveWorkspace' | 'getWorkspace'>
  broadcast: Broadcast
}

export function registerCouncilHandlers({ workspaceManager, broadcast }: CouncilHandlerDeps): void {
  const onProgress = (id: CouncilMemberId, chunk: string) =>
    broadcast('event:council-progress', { id, chunk })

  // Only undefined falls back to the active workspace. An id that matches nothing is an error, so
  // a round can't run in another project's folder.
  function resolveCouncilCwd(workspaceId: string | undefined): string {
    const isNamed = workspaceId !== undefined
    const workspace = isNamed
      ? workspaceManager.getWorkspace(workspaceId)
      : workspaceManager.getActiveWorkspace()
    check(workspace, t(isNamed ? 'errors.workspace.notFoundPlain' : 'errors.workspace.noneActive'))
    return workspace.path
  }

  // The program's path is left out of the reply.
  handle('council:detect', async () => ({
    agents: (await detectAgents()).map(({ id, found }) => ({ id, found })),
  }))

  handle('council:run-consultants', async (payload) => {
    const run = parseRunPayload(payload)
    const cwd = resolveCouncilCwd(run.workspaceId)
    return { results: await runConsultants({ ...run, cwd }, { spawnConsultant, onProgress }) }
  })

  handle('council:arbiter', async (payload) => {
    const { workspaceId, timeoutSeconds, ...input } = parseArbiterPayload(payload)
    const outcome = await runArbiter(input, resolveCouncilCwd(workspaceId), timeoutSeconds, {
      spawnConsultant,
      // The arbiter's chunks carry no member id, so they are reported under 'vell'.
      onProgress: (chunk) => onProgress('vell', chunk),
    })
    // Checked before ok, so that a timeout gets its own message.
    check(!outcome.timedOut, t('errors.council.arbiterTimedOut'))
    // An empty error text also falls through to the general message.
    check(outcome.ok, outcome.error || t('errors.council.arbiterFailed'))
    return { plan: outcome.output.trim() }
  })
}
