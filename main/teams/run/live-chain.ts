import { tasksOf } from '../../../shared/teams/task-status'
import type { TeamChain, TeamChainTask, TeamMember } from '../../../shared/types/teams'
import { isSameData } from '../../../shared/values'
import {
  type CreatedChain,
  createPlannedTeamTaskChain,
  type PlannedStage,
  readOpenTeamTaskChains,
  readTeamTaskChainProgress,
} from '../folder/team-tasks'

/** The tasks of a running team: those that it was given last, and what it still does of older ones. */
export class LiveChain {
  shown: TeamChain | null = null
  private filed: TeamChain | null = null
  private isOld = false

  constructor(
    private readonly teamDir: string,
    private readonly taskListId: string,
    private readonly members: TeamMember[],
  ) {}

  /** Woken again, the teammates go on at once with what they had not finished. */
  async resume(): Promise<void> {
    this.filed = await readOpenTeamTaskChains(this.teamDir, this.taskListId)
    this.isOld = true
    this.shown = this.visiblePart()
  }

  /** Reads how far the tasks are. True when that changed what is shown. */
  async refresh(): Promise<boolean> {
    const { filed } = this
    if (!filed) return false
    const tasks = await readTeamTaskChainProgress(this.teamDir, this.taskListId, filed.tasks)
    if (this.filed !== filed) return false
    this.filed = { ...filed, tasks }
    const next = this.visiblePart()
    if (isSameData(next, this.shown)) return false
    this.shown = next
    return true
  }

  async create(stages: PlannedStage[]): Promise<CreatedChain> {
    const created = await createPlannedTeamTaskChain(this.teamDir, this.taskListId, stages)
    const tasks = created.tasks.map(
      ({ blockedBy: _, ...task }): TeamChainTask => ({ ...task, status: 'pending' }),
    )
    this.filed = { chainId: created.chainId, tasks: [...this.underWay(), ...tasks] }
    this.isOld = false
    this.shown = this.filed
    return created
  }

  /** Teammates finish these before they begin new ones. While nobody works, what is left is stuck. */
  private underWay(): TeamChainTask[] {
    if (!this.members.some(({ isWorking }) => isWorking)) return []
    return this.shown?.tasks.filter(({ status }) => status !== 'completed') ?? []
  }

  /**
   * Of an old chain what these teammates do, once there is anything to do. That may become more:
   * they take up tasks that had no owner.
   */
  private visiblePart(): TeamChain | null {
    const { filed, isOld, members, shown } = this
    if (!filed || !isOld) return filed
    const tasks = tasksOf(members, filed.tasks)
    const isOpen = shown !== null || tasks.some(({ status }) => status !== 'completed')
    return isOpen ? { ...filed, tasks } : null
  }
}
