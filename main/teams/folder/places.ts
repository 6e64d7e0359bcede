import { join } from 'node:path'
import { TEAM_SQUAD_LEAD_NAME } from '../../../shared/teams/spawn-plan'

// Where the application and the extensions inside the agents find each other's files.

const MAX_ROSTER_NAME_LENGTH = 128

/** Each character outside A-Z, a-z, 0-9, "_" and "-" as "-". */
export const sanitizeName = (name: string): string => name.replace(/[^\w-]/g, '-')

export const taskListDir = (teamDir: string, taskListId: string): string =>
  join(teamDir, 'tasks', sanitizeName(taskListId))

export const inboxPath = (teamDir: string, namespace: string, recipient: string): string =>
  join(
    ...[teamDir, 'mailboxes', sanitizeName(namespace), 'inboxes'],
    `${sanitizeName(recipient)}.json`,
  )

/** For what teammates report. */
export const leaderInboxPath = (teamDir: string, leadName = TEAM_SQUAD_LEAD_NAME): string =>
  inboxPath(teamDir, 'team', leadName)

/** The leader's agent looks for its team by its session. */
export const rosterFileName = (sessionId: string): string =>
  `${sessionId.replace(/[^\w.-]/g, '_').slice(0, MAX_ROSTER_NAME_LENGTH) || 'session'}.json`
