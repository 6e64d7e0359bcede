import { mkdirSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { withFileLock } from '../../../main/teams/folder/file-lock'
import { leaderInboxPath, taskListDir } from '../../../main/teams/folder/places'
import { type Json, readJson, writeJson } from '../../../resources/agent-extensions/src/files'

interface Task {
  id: string
  subject: string
  description: string
  status: string
  owner?: string
  blockedBy?: string[]
}

/** Who a teammate is, as its environment tells. */
export interface Teammate {
  name: string
  leadName: string
  teamDir: string
  taskListId: string
  /** Takes up tasks that nobody owns. */
  autoClaim: boolean
}

const taskFile = ({ teamDir, taskListId }: Teammate, id: string) =>
  join(taskListDir(teamDir, taskListId), `${id}.json`)

function readTasks({ teamDir, taskListId }: Teammate): Task[] {
  const folder = taskListDir(teamDir, taskListId)
  let names: string[] = []
  try {
    names = readdirSync(folder)
  } catch {
    // The first task makes the folder.
  }
  return names
    .filter((name) => /^\d+\.json$/.test(name))
    .sort((a, b) => Number.parseInt(a, 10) - Number.parseInt(b, 10))
    .flatMap((name) => (readJson(join(folder, name)) as Task | null) ?? [])
}

const change = (me: Teammate, task: Task, changes: Partial<Task>) =>
  writeJson(taskFile(me, task.id), { ...task, ...changes, updatedAt: new Date().toISOString() })

/** Changes a file of the team while no teammate and no application does. */
function withLock<Result>(path: string, work: () => Result): Promise<Result> {
  mkdirSync(dirname(path), { recursive: true })
  return withFileLock(`${path}.lock`, async () => work())
}

/** The next task that this teammate may work on, marked as taken; never one of `tried`. */
export async function takeTask(me: Teammate, tried: Set<string>): Promise<Task | undefined> {
  const tasks = readTasks(me)
  const done = new Set(tasks.filter(({ status }) => status === 'completed').map(({ id }) => id))
  const isMine = ({ owner, status }: Task) =>
    owner
      ? // One in progress was left by an earlier start of this teammate.
        owner === me.name && (status === 'pending' || status === 'in_progress')
      : me.autoClaim && status === 'pending'
  const next = tasks.find(
    (task) =>
      !tried.has(task.id) && isMine(task) && (task.blockedBy ?? []).every((id) => done.has(id)),
  )
  if (!next) return undefined
  return withLock(taskFile(me, next.id), () => {
    const task = readJson(taskFile(me, next.id)) as Task | null
    // Somebody else was quicker.
    if (!task || !isMine(task)) return undefined
    change(me, task, { status: 'in_progress', owner: me.name })
    return task
  })
}

export const setTaskStatus = (me: Teammate, id: string, status: string): Promise<void> =>
  withLock(taskFile(me, id), () => {
    const task = readJson(taskFile(me, id)) as Task | null
    if (task) change(me, task, { status })
  })

export function reportToLead(me: Teammate, text: string): Promise<void> {
  const inbox = leaderInboxPath(me.teamDir, me.leadName)
  return withLock(inbox, () => {
    const messages: Json | null = readJson(inbox)
    const message = { from: me.name, text, timestamp: new Date().toISOString(), read: false }
    writeJson(inbox, [...(Array.isArray(messages) ? messages : []), message])
  })
}
