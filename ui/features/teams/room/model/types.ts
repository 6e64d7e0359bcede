import type { TeamTask } from '../../../../../shared/teams/task-status'
import type { TeamMember } from '../../../../../shared/types/teams'

/** On the floor plan: u grows to the east, v to the south, from the middle of the room. */
export interface FloorPoint {
  u: number
  v: number
}

export interface RoomSeat {
  key: string
  kind: 'head' | 'desk' | 'standing'
  desk: FloorPoint
  /** Where the person sits or stands. */
  spot: FloorPoint
  /** 1 when the desk lies to the south of the person. */
  facing: 1 | -1
}

export type RoomStage = Pick<TeamTask, 'id' | 'owner' | 'subject' | 'status'>

export interface RoomMember {
  /** Unique in the room. */
  owner: string
  roleName: string
  status: TeamMember['status']
}

export type RoomAgentState = 'working' | 'idle' | 'done' | 'waiting' | 'error' | 'stopped'

export interface RoomAvatar {
  hair: string
  shirt: string
  skin: string
  hairStyle: number
}

export interface RoomAgent {
  owner: string
  roleName: string
  state: RoomAgentState
  seat: RoomSeat
  stage: RoomStage | null
  avatar: RoomAvatar
}

export interface RoomProgress {
  done: number
  total: number
  running: boolean
}

export interface RoomModel {
  agents: RoomAgent[]
  /** How many found no desk. */
  standing: number
  progress: RoomProgress
}

/** A stage that goes from one person's place to another's. */
export interface RoomHandoff {
  from: FloorPoint
  to: FloorPoint
  taskId: string
}
