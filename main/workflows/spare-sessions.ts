import { setTimeout as sleep } from 'node:timers/promises'
import type { WorkflowRun } from '../../shared/types/workflows'
import { isTerminalRun, updateTime } from '../../shared/workflows/run-rules'
import type { VellRpcManager } from '../agent/run/process-manager'
import { resolveWorkflowWorkspaces } from './projects/workflow-workspaces'
import type { WorkflowServices } from './run-owners'
import { readWorkspaceRuns } from './runs/run-list'

const STARTS_RUN = /^\s*\/workflows\s+(?:run|resume)\s/i
/** How long the file of a run that was asked for may take to appear. */
const FILE_PATIENCE_MS = 10_000
const CHECK_MS = 1000

/** To everybody else an agent whose workflow runs looks idle, and ending it would end the run. */
export function spareWorkflowSessions(services: WorkflowServices): void {
  const { workspaceManager } = services
  const watches = new WeakMap<VellRpcManager, RunWatch>()
  workspaceManager.onVellManager((agent) => {
    watches.set(agent, new RunWatch(agent, () => runsOf(services, agent)))
  })
  workspaceManager.keepRuntimes((runtimeId) => {
    const agent = workspaceManager.getSessionManager(runtimeId)
    return agent !== null && watches.get(agent)?.isWorking === true
  })
}

async function runsOf(
  { workspaceManager, runOwners }: WorkflowServices,
  agent: VellRpcManager,
): Promise<WorkflowRun[]> {
  const workspaceId = workspaceManager.workspaceIdFor(agent)
  const workspaces = await resolveWorkflowWorkspaces(workspaceManager.getWorkspaces())
  const workspace = workspaces.find(({ id }) => id === workspaceId)
  const runs = workspace ? await readWorkspaceRuns(workspace) : []
  return runs.filter((run) => runOwners.find(run.workspaceId, run) === agent)
}

/**
 * Only the files tell of a run. They are looked at when an agent has done something that can start
 * one, and from then on until the last has ended.
 */
class RunWatch {
  private startedAt = 0
  /** When a run was asked for that no file has shown yet. */
  private askedAt = 0
  private hasRun = false
  private isDue = false
  private isChecking = false

  constructor(
    private readonly agent: VellRpcManager,
    private readonly readRuns: () => Promise<WorkflowRun[]>,
  ) {
    agent.on('status-change', (status) => {
      if (status === 'starting') this.startedAt = Date.now()
      this.askedAt = 0
      this.hasRun = false
    })
    agent.on('prompt-sent', (message) => {
      if (!STARTS_RUN.test(message)) return
      this.askedAt = Date.now()
      void this.follow()
    })
    // The model starts runs with a tool.
    for (const event of ['tool_execution_end', 'agent_end']) {
      agent.on(event, () => void this.follow())
    }
  }

  get isWorking(): boolean {
    return this.hasRun || Date.now() - this.askedAt < FILE_PATIENCE_MS
  }

  private async follow(): Promise<void> {
    this.isDue = true
    if (this.isChecking) return
    this.isChecking = true
    while ((this.isDue || this.isWorking) && this.agent.getStatus().status === 'running') {
      this.isDue = false
      this.note(await this.readRuns())
      await sleep(CHECK_MS, undefined, { ref: false })
    }
    this.isChecking = false
  }

  private note(runs: WorkflowRun[]): void {
    // An earlier process that crashed has left its runs "running" for ever.
    const own = runs.filter((run) => updateTime(run) >= this.startedAt)
    this.hasRun = own.some(({ status }) => status !== 'unknown' && !isTerminalRun(status))
    if (own.some((run) => updateTime(run) >= this.askedAt)) this.askedAt = 0
  }
}
