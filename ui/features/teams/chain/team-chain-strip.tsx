import './chain.css'
import { ListChecks } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { type TeamTask, tasksWith } from '../../../../shared/teams/task-status'
import type { TeamChainTask } from '../../../../shared/types/teams'
import { MoreRows } from '../../../controls/more-items'
import { shownLine } from '../../../controls/shown-line'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import {
  CHAIN_STATUS_LABEL_KEYS,
  CHAIN_STATUS_TEXT_CLASSES,
  TeamChainStatusIcon,
} from './task-status'

/** Agents write these files too. */
const MAX_TASKS = 200

/** The tasks of a team in their order, each with a way into its teammate's log once it has begun. */
export function TeamChainStrip({
  runtimeId,
  tasks: filed,
  running,
}: {
  runtimeId: string
  tasks: TeamChainTask[]
  running: boolean
}) {
  const { t } = useTranslation()
  const members = useAppStore((state) => state.activeTeams[runtimeId]?.members)
  const tasks = tasksWith(members, filed)
  const list = useRunningTaskInView(tasks)
  const done = tasks.filter(({ status }) => status === 'completed').length
  return (
    <section className="task-chain" aria-label={t('team.active.chain.title')}>
      <div className="task-chain-head">
        <ListChecks />
        <span>{t('team.active.chain.title')}</span>
        <span className="muted">
          {t('team.active.chain.progress', { done, total: tasks.length })}
        </span>
        {!running && <span className="muted">{t('team.active.chain.lastRun')}</span>}
      </div>
      <ol ref={list}>
        {tasks.slice(0, MAX_TASKS).map((task) => (
          <Task key={task.id} runtimeId={runtimeId} task={task} />
        ))}
        <MoreRows count={tasks.length - MAX_TASKS} />
      </ol>
    </section>
  )
}

/** Scrolls only the list: when the next task begins, and when its chips wrap anew. */
function useRunningTaskInView(tasks: TeamTask[]) {
  const list = useRef<HTMLOListElement>(null)
  const at = tasks.findIndex(({ status }) => status === 'in_progress')
  const runningId = tasks[at]?.id
  useEffect(() => {
    const box = list.current
    const chip = box?.children[at]
    if (!runningId || !box || !(chip instanceof HTMLElement)) return
    const observer = new ResizeObserver(() => {
      const least = chip.offsetTop + chip.offsetHeight - box.clientHeight
      box.scrollTop = Math.min(chip.offsetTop, Math.max(least, box.scrollTop))
    })
    observer.observe(box)
    return () => observer.disconnect()
  }, [at, runningId])
  return list
}

function Task({ runtimeId, task }: { runtimeId: string; task: TeamTask }) {
  const { t } = useTranslation()
  const { id, owner, roleName, subject, status } = task
  const name = roleName || owner
  const shownSubject = shownLine(subject) || t('team.active.chain.untitled')
  const label = t(CHAIN_STATUS_LABEL_KEYS[status])
  const title = t('team.active.chain.openTranscript', { name })
  return (
    <li className="task-chip" title={`${name} (${owner}) · ${shownSubject} · ${label}`}>
      <TeamChainStatusIcon status={status} />
      <span className="mono muted">#{id}</span>
      <span className="truncate task-chip-owner">{name}</span>
      <span aria-hidden="true">·</span>
      <span className="truncate task-subject">{shownSubject}</span>
      {status === 'pending' ? (
        <span className={`task-chip-status ${CHAIN_STATUS_TEXT_CLASSES[status]}`}>{label}</span>
      ) : (
        <button
          type="button"
          className={`link task-chip-status ${CHAIN_STATUS_TEXT_CLASSES[status]}`}
          title={title}
          aria-label={`${label} · ${title}`}
          onClick={() =>
            void useAppStore.getState().openTeamTranscript({
              ...{ runtimeId, memberName: owner, roleName },
              ...{ taskId: id, subject, status },
            })
          }
        >
          {label}
        </button>
      )}
    </li>
  )
}
