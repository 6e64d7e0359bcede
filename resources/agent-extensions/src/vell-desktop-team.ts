import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { withFileLock } from '../../../main/teams/folder/file-lock'
import { leaderInboxPath, rosterFileName } from '../../../main/teams/folder/places'
import { TEAM_SQUAD_LEAD_NAME } from '../../../shared/teams/spawn-plan'
import { askApplication } from './ask-application'
import { type Json, readJson, writeJson } from './files'
import type { AgentApi, AgentContext } from './interface'

const LONGEST_WAIT_MS = 30_000

interface Roster {
  teamId: string
  teamDir: string
  members: { name: string; roleName: string }[]
}

/** The teammates that run for a session right now. */
function readRoster({ sessionId }: AgentContext): Roster | null {
  const folder = process.env.VELL_DESKTOP_TEAM_DIR
  const roster = folder ? readJson(join(folder, rosterFileName(sessionId))) : null
  const isRoster = roster?.version === 1 && Array.isArray(roster.members)
  return isRoster ? (roster as unknown as Roster) : null
}

function requireRoster(context: AgentContext): Roster {
  const roster = readRoster(context)
  if (!roster) throw new Error('No team is running for this session')
  return roster
}

async function requestChain({ tasks, onlyAssignee }: Json, context: AgentContext): Promise<string> {
  const { teamId } = requireRoster(context)
  const folder = process.env.VELL_DESKTOP_TEAM_CHAIN_DIR
  if (!folder) throw new Error('The application takes no tasks for the team')
  const { sessionId, signal } = context
  const request = { version: 1, sessionId, teamId, tasks, onlyAssignee }
  const answer = await askApplication(folder, request, { signal, longestWaitMs: LONGEST_WAIT_MS })
  if (answer === 'refused' || answer === 'late') {
    throw new Error(
      'The application did not take the tasks. Each needs a subject, a description and an assignee.',
    )
  }
  if (answer.ok !== true) throw new Error(String(answer.error))
  const created = (answer.tasks as Json[]).map(
    (task) => `#${task.id} ${task.owner}: ${task.subject}`,
  )
  return `The team has its tasks:\n${created.join('\n')}\nEnd your turn now.`
}

async function readInbox(_input: Json, context: AgentContext): Promise<string> {
  const { teamDir } = requireRoster(context)
  const path = leaderInboxPath(teamDir)
  if (!existsSync(path)) return 'No teammate has reported yet.'
  const reports = await withFileLock(`${path}.lock`, async () => {
    const inbox = readJson(path)
    const messages = Array.isArray(inbox) ? (inbox as Json[]) : []
    // Whoever writes something else there must not hide the others' reports.
    const isNews = (message: Json | null) =>
      typeof message?.text === 'string' &&
      message.from !== TEAM_SQUAD_LEAD_NAME &&
      message.read !== true
    const news = messages.filter(isNews)
    if (news.length > 0) {
      writeJson(
        path,
        messages.map((message) => (isNews(message) ? { ...message, read: true } : message)),
      )
    }
    return news
  })
  return reports.map(quoteReport).join('\n\n') || 'No teammate has reported since you last asked.'
}

/** No report can pass for that of somebody else, or for the user's own words. */
const quoteReport = ({ from, timestamp, text }: Json) =>
  `${`${from} (${timestamp})`.replace(/\s+/g, ' ')}:\n${String(text).replace(/^/gm, '> ')}`

/** Lets the agent of a session lead the team that runs for it. */
export default function team(agent: AgentApi): void {
  agent.instruct((context) => {
    const members = readRoster(context)?.members
    if (!members) return undefined
    const names = members.map(({ name, roleName }) => `- ${name} (${roleName})`)
    return `You lead a team. Your running teammates, in roster order:\n${names.join('\n')}`
  })
  agent.registerTool({
    name: 'team_task_chain',
    description: 'Hands the running team its tasks, in order, each to one teammate.',
    parameters: {
      type: 'object',
      required: ['tasks'],
      properties: {
        tasks: {
          type: 'array',
          minItems: 1,
          maxItems: 32,
          items: {
            type: 'object',
            required: ['subject', 'description', 'assignee'],
            properties: {
              subject: { type: 'string' },
              description: { type: 'string' },
              assignee: { type: 'string', description: 'Name of a running teammate' },
            },
          },
        },
        onlyAssignee: {
          type: 'string',
          description: 'Set when the user gave the whole work to this one teammate',
        },
      },
    },
    run: requestChain,
  })
  agent.registerTool({
    name: 'team_inbox',
    description: 'Reads what the teammates have reported to you since you last asked.',
    parameters: { type: 'object', properties: {} },
    run: readInbox,
  })
}
