import { tasksOf } from '../../../shared/teams/task-status'
import type { TeamChain, TeamMember } from '../../../shared/types/teams'
import { isSameData } from '../../../shared/values'
import {
  type CreatedChain,
  createPlannedTeamTaskChain,
  type PlannedStage,
  readLatestTeamTaskChain,
  readTeamTaskChainProgress,
} from '../folder/team-tasks'

/** The tasks of a running team: those that it was given, or until then what the last run left it. */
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
    this.filed = await readLatestTeamTaskChain(this.teamDir, this.taskListId)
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
    this.filed = {
      chainId: created.chainId,
      tasks: created.tasks.map(({ blockedBy: _, ...task }) => ({ ...task, status: 'pending' })),
    }
    this.isOld = false
    this.shown = this.filed
    return created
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
