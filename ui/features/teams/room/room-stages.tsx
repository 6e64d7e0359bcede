/*
 * Lists the room's tasks as buttons, each of which hands the agent that owns the task to
 * onOpenMember. Tasks and agents are joined by owner alone, so a task may have no agent. Without
 * tasks, a single line of text takes the place of the list.
 */
import { MoreRows } from '../../../controls/more-items'
import { shownLine } from '../../../controls/shown-line'
import { useTranslation } from '../../../i18n'
import { TeamChainStatusIcon } from '../chain/task-status'
import type { DashboardRoom } from './model/shown-team'
import type { RoomAgent } from './model/types'

/** Agents write these files too. */
const MAX_TASKS = 200

interface RoomStagesProps {
  room: DashboardRoom
  agents: RoomAgent[]
  onOpenMember: (agent: RoomAgent) => void
}

/** The chain of tasks, or why there is none. */
export function RoomStages({ room, agents, onOpenMember }: RoomStagesProps) {
  const { t } = useTranslation()
  const { option, live, tasks } = room
  if (tasks.length === 0) {
    // A live team gets its own note even if an option is set; the option's name counts only while
    // live is falsy.
    const note = live
      ? t('team.dashboard.noChain')
      : option
        ? t('team.dashboard.previewHint', { name: option.name })
        : t('team.dashboard.emptyHint')
    return <p className="room-note muted">{note}</p>
  }
  return (
    <section className="room-stages">
      <h2>{t('team.dashboard.stagesTitle')}</h2>
      <ol>
        {tasks.slice(0, MAX_TASKS).map(({ id, owner, subject, status }) => {
          // The first agent with the same owner wins. Where none matches, the row shows the owner
          // itself and a click does nothing.
          const agent = agents.find((candidate) => candidate.owner === owner)
          const name = agent?.roleName ?? owner
          return (
            <li key={id}>
              <button
                type="button"
                title={t('team.dashboard.openLog', { name })}
                onClick={() => agent && onOpenMember(agent)}
              >
                <TeamChainStatusIcon status={status} />
                <span className="muted">#{id}</span>
                <span className="truncate">{name}</span>
                <span className="muted truncate task-subject">{shownLine(subject)}</span>
              </button>
            </li>
          )
        })}
        <MoreRows count={tasks.length - MAX_TASKS} />
      </ol>
    </section>
  )
}
