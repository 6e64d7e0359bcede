import type { Broadcast } from '../../shared/bridge/contract'
import { t } from '../../shared/i18n'
import type { CouncilMemberId } from '../../shared/types/settings'
import { homeOf } from '../agent/find/probes'
import { check } from '../base/arguments'
import { exists } from '../base/exists'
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

  async function resolveCouncilCwd(workspaceId: string | undefined): Promise<string> {
    const isNamed = workspaceId !== undefined
    const workspace = isNamed
      ? workspaceManager.getWorkspace(workspaceId)
      : workspaceManager.getActiveWorkspace()
    check(workspace, t(isNamed ? 'errors.workspace.notFoundPlain' : 'errors.workspace.noneActive'))
    return (await exists(workspace.path)) ? workspace.path : homeOf(process) || process.cwd()
  }

  handle('council:detect', async () => ({
    agents: (await detectAgents()).map(({ id, found }) => ({ id, found })),
  }))

  handle('council:run-consultants', async (payload) => {
    const run = parseRunPayload(payload)
    const cwd = await resolveCouncilCwd(run.workspaceId)
    return { results: await runConsultants({ ...run, cwd }, { spawnConsultant, onProgress }) }
  })

  handle('council:arbiter', async (payload) => {
    const { workspaceId, timeoutSeconds, ...input } = parseArbiterPayload(payload)
    const outcome = await runArbiter(input, await resolveCouncilCwd(workspaceId), timeoutSeconds, {
      spawnConsultant,
      onProgress: (chunk) => onProgress('vell', chunk),
    })
    check(!outcome.timedOut, t('errors.council.arbiterTimedOut'))
    check(outcome.ok, outcome.error || t('errors.council.arbiterFailed'))
    return { plan: outcome.output.trim() }
  })
}
