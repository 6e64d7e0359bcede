import { taskAtHand } from '../../../../../shared/teams/task-status'
import { avatarFor } from './avatar'
import { seatAt } from './floor-plan'
import type {
  RoomAgent,
  RoomAgentState,
  RoomHandoff,
  RoomMember,
  RoomModel,
  RoomProgress,
  RoomStage,
} from './types'

export function buildRoom(members: RoomMember[], tasks: RoomStage[]): RoomModel {
  const agents = members.map((member, index): RoomAgent => {
    const stage = taskAtHand(member.owner, tasks) ?? null
    return {
      owner: member.owner,
      roleName: member.roleName.trim() || member.owner,
      state: agentStateFor(member, stage),
      seat: seatAt(index),
      stage,
      avatar: avatarFor(member.owner),
    }
  })
  const standing = agents.filter(({ seat }) => seat.kind === 'standing').length
  return { agents, standing, progress: chainProgress(tasks) }
}

function agentStateFor({ status }: RoomMember, stage: RoomStage | null): RoomAgentState {
  if (status === 'error' || status === 'stopped') return status
  if (status === 'starting') return 'waiting'
  if (stage?.status === 'in_progress') return 'working'
  return stage?.status === 'completed' ? 'done' : 'idle'
}

function chainProgress(tasks: RoomStage[]): RoomProgress {
  return {
    done: tasks.filter(({ status }) => status === 'completed').length,
    total: tasks.length,
    running: tasks.some(({ status }) => status === 'in_progress'),
  }
}

/** From the owner of the stage before the running one to the owner of that one. */
export function handoffPair(
  tasks: RoomStage[],
): { from: string; to: string; taskId: string } | null {
  const running = tasks.findIndex(({ status }) => status === 'in_progress')
  const from = tasks[running - 1]?.owner
  const stage = tasks[running]
  if (!from || !stage || from === stage.owner) return null
  return { from, to: stage.owner, taskId: stage.id }
}

export function handoffBetween(agents: RoomAgent[], tasks: RoomStage[]): RoomHandoff | null {
  const pair = handoffPair(tasks)
  const spotOf = (name?: string) => agents.find(({ owner }) => owner === name)?.seat.spot
  const from = spotOf(pair?.from)
  const to = spotOf(pair?.to)
  return pair && from && to ? { from, to, taskId: pair.taskId } : null
}
