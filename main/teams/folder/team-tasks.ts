import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { TEAM_SQUAD_LEAD_NAME } from '../../../shared/teams/spawn-plan'
import { cutText } from '../../../shared/text/cut-text'
import type { TeamChain, TeamChainTask } from '../../../shared/types/teams'
import { isRecord } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { mapWithConcurrency } from '../../base/map-with-concurrency'
import { writeStoreFile } from '../../base/store-file'
import { withFileLock } from './file-lock'
import { writeMailboxMessage } from './mailbox'
import { sanitizeName, taskListDir } from './places'
import { readSharedJson } from './shared-json'

const HIGH_WATER_MARK_FILE = '.highwatermark'
const MAX_SUBJECT_LENGTH = 200
const READS_AT_ONCE = 32
const STATUSES = ['pending', 'in_progress', 'completed'] as const

export interface PlannedStage {
  owner: string
  roleId: string
  roleName: string
  subject: string
  description: string
}

export interface CreatedChain {
  chainId: string
  taskListId: string
  tasks: (Omit<TeamChainTask, 'status'> & { blockedBy: string[] })[]
}

const taskPath = (folder: string, id: string) => join(folder, `${id}.json`)

/** The numbers of the task files, highest first. Beyond these digits counting fails. */
async function taskNumbers(folder: string): Promise<number[]> {
  const names = await readdir(folder).catch(() => [])
  return names
    .flatMap((name) => /^(\d{1,15})\.json$/.exec(name)?.[1] ?? [])
    .map(Number)
    .sort((a, b) => b - a)
}

/** Numbers that no task has had. A lost mark must not lead back to tasks that are there. */
export async function allocateTaskIds(folder: string, count: number): Promise<string[]> {
  await mkdir(folder, { recursive: true })
  const path = join(folder, HIGH_WATER_MARK_FILE)
  return withFileLock(`${path}.lock`, async () => {
    const text = await readFile(path, 'utf8').catch(() => '')
    const [highest = 0] = await taskNumbers(folder)
    const noted = Number.parseInt(text, 10)
    const mark = Math.max(Number.isSafeInteger(noted + count) ? noted : 0, highest, 0)
    await writeFile(path, `${mark + count}\n`)
    return Array.from({ length: count }, (_, at) => String(mark + at + 1))
  })
}

/** One task a stage, each waiting for the one before, and a message to each owner. */
export async function createPlannedTeamTaskChain(
  teamDir: string,
  taskListId: string,
  stages: PlannedStage[],
): Promise<CreatedChain> {
  if (stages.length === 0) throw new Error('A team task chain needs at least one stage')
  const folder = taskListDir(teamDir, taskListId)
  const chainId = randomUUID()
  const ids = await allocateTaskIds(folder, stages.length)
  const now = new Date().toISOString()
  const tasks = stages.map(({ roleId, roleName, ...stage }, at) => ({
    id: ids[at]!,
    subject: cutText(stage.subject.trim(), MAX_SUBJECT_LENGTH) || `Stage ${at + 1}: ${roleName}`,
    description: stage.description.trim(),
    owner: sanitizeName(stage.owner),
    status: 'pending',
    blocks: ids.slice(at + 1, at + 2),
    blockedBy: ids.slice(Math.max(0, at - 1), at),
    metadata: {
      source: 'vell-desktop-team',
      chainId,
      stage: at + 1,
      totalStages: stages.length,
      roleId,
      roleName,
    },
    createdAt: now,
    updatedAt: now,
  }))

  const written: string[] = []
  try {
    for (const task of tasks) {
      const path = taskPath(folder, task.id)
      await writeStoreFile(path, `${JSON.stringify(task, null, 2)}\n`)
      written.push(path)
    }
  } catch (error) {
    for (const path of written) await rm(path, { force: true }).catch(() => {})
    throw error
  }
  for (const { id: taskId, owner, subject, description } of tasks) {
    const assignedBy = TEAM_SQUAD_LEAD_NAME
    const assignment = { type: 'task_assignment', taskId, subject, description, assignedBy }
    const text = JSON.stringify({ ...assignment, timestamp: now })
    await writeMailboxMessage(teamDir, taskListId, owner, {
      from: assignedBy,
      text,
      timestamp: now,
    })
  }
  return {
    chainId,
    taskListId,
    tasks: tasks.map(({ id, owner, subject, blockedBy, metadata }) => ({
      id,
      owner,
      roleName: metadata.roleName,
      subject,
      blockedBy,
    })),
  }
}

const textOr = (value: unknown, fallback: string) =>
  isString(value) && value.trim() ? value : fallback
const statusOf = (value: unknown) => STATUSES.find((status) => status === value)

/** The tasks as their files have them now; what can't be read stays as it was. */
export function readTeamTaskChainProgress(
  teamDir: string,
  taskListId: string,
  tasks: TeamChainTask[],
): Promise<TeamChainTask[]> {
  const folder = taskListDir(teamDir, taskListId)
  return mapWithConcurrency(tasks, READS_AT_ONCE, async (task) => {
    const read = await readSharedJson(taskPath(folder, task.id))
    if (!isRecord(read)) return task
    const metadata = isRecord(read.metadata) ? read.metadata : {}
    return {
      id: task.id,
      owner: textOr(read.owner, task.owner),
      roleName: textOr(metadata.roleName, task.roleName),
      subject: textOr(read.subject, task.subject),
      status: statusOf(read.status) ?? task.status,
    }
  })
}

type StoredTask = TeamChainTask & { chainId: string }

/** Null for what belongs to no chain. */
async function readChainTask(folder: string, number: number): Promise<StoredTask | null> {
  const read = await readSharedJson(taskPath(folder, String(number)))
  if (!isRecord(read) || !isRecord(read.metadata)) return null
  const { id, owner, subject } = read
  const { chainId, roleName } = read.metadata
  const status = statusOf(read.status)
  if (!isString(id) || !isString(owner) || !isString(chainId) || !status) return null
  return {
    id,
    owner,
    roleName: textOr(roleName, ''),
    subject: textOr(subject, ''),
    status,
    chainId,
  }
}

/** Tasks of several chains go by the last one's id. */
function toChain(stored: StoredTask[]): TeamChain | null {
  const chainId = stored.at(-1)?.chainId
  const tasks = stored.map(({ chainId: _, ...task }) => task)
  return chainId === undefined ? null : { chainId, tasks }
}

/** The newest chain of a session, whether or not its team still runs. */
export async function readLatestTeamTaskChain(
  teamDir: string,
  taskListId: string,
): Promise<TeamChain | null> {
  const folder = taskListDir(teamDir, taskListId)
  const tasks: StoredTask[] = []
  for (const number of await taskNumbers(folder)) {
    const task = await readChainTask(folder, number)
    if (!task) continue
    if (tasks[0] && tasks[0].chainId !== task.chainId) break
    tasks.unshift(task)
  }
  return toChain(tasks)
}

/** The chains of a session in which something is left to do, in one. */
export async function readOpenTeamTaskChains(
  teamDir: string,
  taskListId: string,
): Promise<TeamChain | null> {
  const folder = taskListDir(teamDir, taskListId)
  const numbers = (await taskNumbers(folder)).reverse()
  const read = await mapWithConcurrency(numbers, READS_AT_ONCE, (number) =>
    readChainTask(folder, number),
  )
  const tasks = read.filter((task) => task !== null)
  const open = tasks.filter(({ status }) => status !== 'completed')
  const openChains = new Set(open.map(({ chainId }) => chainId))
  return toChain(tasks.filter(({ chainId }) => openChains.has(chainId)))
}
