/*
 * Turns the practice agent into a worker of a team, if its environment says so. `teams` works out
 * who the teammate is and starts a background loop that takes a task, prompts the agent with it,
 * reports to the leader and sets the task's status, until the session's signal is aborted. The
 * task files are the only link to the other teammates, so every step goes through them.
 */
import { join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { getVellAgentDir } from '../../../main/agent/agent-home'
import type { AgentApi, AgentSession } from '../../../resources/agent-extensions/src/interface'
import { TEAM_SQUAD_LEAD_NAME } from '../../../shared/teams/spawn-plan'
import { messageOf } from '../../../shared/values'
import { reportToLead, setTaskStatus, type Teammate, takeTask } from './team-files'

const POLL_MS = 200

/**
 * Empty variables count as unset. An absolute root folder replaces the agent's folder, a relative
 * one lies within it, and only `0` turns off `autoClaim`.
 */
function whoAmI(env: NodeJS.ProcessEnv): Teammate {
  const { VELL_TEAMS_TEAM_ID: teamId, VELL_TEAMS_AGENT_NAME: name } = env
  if (!teamId || !name) throw new Error('A teammate needs the id of its team and a name')
  const teamsRoot = resolve(getVellAgentDir(), env.VELL_TEAMS_ROOT_DIR || 'teams')
  return {
    name,
    leadName: env.VELL_TEAMS_LEAD_NAME || TEAM_SQUAD_LEAD_NAME,
    teamDir: join(teamsRoot, teamId),
    taskListId: env.VELL_TEAMS_TASK_LIST_ID || teamId,
    autoClaim: env.VELL_TEAMS_AUTO_CLAIM !== '0',
  }
}

async function workThroughTasks(me: Teammate, { prompt, signal }: AgentSession): Promise<void> {
  // An abort ends the pause early; its rejection is swallowed so that the loops can check the
  // signal themselves.
  const rest = () => pause(POLL_MS, undefined, { signal }).catch(() => {})
  /** A full disk may have room again. */
  async function insist<Result>(write: () => Promise<Result>): Promise<Result> {
    for (;;) {
      try {
        return await write()
      } catch (error) {
        // After an abort each write still gets one attempt, but no retry, so that the loop can
        // end.
        if (signal.aborted) throw error
        await rest()
      }
    }
  }

  // A failed task goes back to `pending`; without this set the same loop would take it again at
  // once, without end.
  const tried = new Set<string>()
  while (!signal.aborted) {
    const task = await insist(() => takeTask(me, tried))
    // Nothing is free yet, or another teammate was quicker; a blocked task may become free by the
    // next look.
    if (!task) {
      await rest()
      continue
    }
    tried.add(task.id)
    // Both outcomes become plain values, so a failed prompt does not end the loop.
    const outcome = await prompt(
      `Your task #${task.id}: ${task.subject}\n\nREQUEST:\n${task.description}`,
    ).then(
      (answer) => ({ answer }),
      (error) => ({ problem: `Task #${task.id} failed: ${messageOf(error)}` }),
    )
    if ('answer' in outcome) {
      // The report goes first: completing the task frees those blocked by it, and by then the
      // leader's inbox already has the answer.
      await insist(() => reportToLead(me, outcome.answer))
      await insist(() => setTaskStatus(me, task.id, 'completed'))
    } else {
      // Whoever ends a teammate gets its task back; the next start takes it up again.
      await insist(() => setTaskStatus(me, task.id, 'pending'))
      // Stopping a teammate is no failure of the task, so the leader gets no report of it.
      if (!signal.aborted) await insist(() => reportToLead(me, outcome.problem))
    }
  }
}

/** Makes the practice agent a member of a team: it takes tasks, works on them and reports. */
export default function teams(agent: AgentApi): void {
  if (process.env.VELL_TEAMS_WORKER !== '1') return
  if (typeof agent.background !== 'function') {
    throw new Error(
      'This is the practice version of vell-agent-teams. Only the practice agent can join a team with it; install the published package for other agents.',
    )
  }
  // Read before the background work starts, so a missing id or name throws right here.
  const me = whoAmI(process.env)
  agent.background((session) => workThroughTasks(me, session))
}
