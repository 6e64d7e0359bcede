/*
 * Gives each teammate one task and turns the pairs into ordered stages. findMember resolves an
 * assignee's text to a member, planChainStages notes the pairs in a map, and a last walk over the
 * members puts the stages in team order, whatever the order of the tasks. Problems found among the
 * tasks are gathered into one error with the roster, so they can be corrected together.
 */
import type { TeamMember } from '../types/teams'

export interface RequestedTask {
  subject: string
  description: string
  assignee: string
}

interface ChainWish {
  tasks: RequestedTask[]
  members: readonly Pick<TeamMember, 'name' | 'roleId' | 'roleName'>[]
  /** The one teammate whom the user named. */
  onlyAssignee?: string
}

type Teammate = ChainWish['members'][number]
type Stage = { owner: string; roleId: string; roleName: string } & Omit<RequestedTask, 'assignee'>

const entryOf = ({ roleName, name }: Teammate) => `${roleName} (${name})`
const rosterOf = (members: readonly Teammate[]) => members.map(entryOf).join(', ')

/**
 * Case and outer spaces don't matter for names and role names, but a role id must equal the text
 * as given.
 */
function findMember(members: readonly Teammate[], text: string): Teammate | { problem: string } {
  const wanted = text.trim()
  const folded = wanted.toLowerCase()
  // The first of two teammates with one role is named after it, so a name wins over a role.
  const named = members.filter(({ name }) => name.toLowerCase() === folded)
  const ofRole = members.filter(
    ({ roleName, roleId }) => roleName.trim().toLowerCase() === folded || roleId === text,
  )
  // With scout and scout-2 both in the role Scout, "scout" gives the first by its name, while
  // their shared role id fits two and is a problem.
  const found = named.length > 0 ? named : ofRole
  if (found.length === 1) return found[0]!
  return {
    problem:
      found.length === 0
        ? `Unknown assignee "${wanted}".`
        : `Assignee "${wanted}" matches more than one teammate. Use the teammate name instead.`,
  }
}

/** One stage a teammate, or in English what the leader has to correct. */
export function planChainStages({
  tasks,
  members,
  onlyAssignee = '',
}: ChainWish): { ok: true; stages: Stage[] } | { ok: false; error: string } {
  if (members.length === 0) return { ok: false, error: 'The team has no running teammates.' }
  const refuse = (problems: string[]) => ({
    ok: false as const,
    error: `${problems.join(' ')} Expected: ${rosterOf(members)}.`,
  })

  let only: Teammate | undefined
  // A blank text counts as nobody named, so the whole team needs tasks.
  if (onlyAssignee.trim()) {
    const found = findMember(members, onlyAssignee)
    if ('problem' in found) return refuse([found.problem])
    only = found
    if (tasks.length !== 1) {
      return refuse([
        `The user assigned this task to ${entryOf(only)} alone: send exactly one task.`,
      ])
    }
  }

  const problems: string[] = []
  // Keyed by the member object itself. This works because findMember returns elements of members
  // and no copies, so the lookups below find them again.
  const assigned = new Map<Teammate, RequestedTask>()
  for (const task of tasks) {
    const found = findMember(members, task.assignee)
    if ('problem' in found) problems.push(found.problem)
    else if (assigned.has(found)) {
      // The first task keeps its place; the second only adds a problem, which refuses the plan
      // anyway.
      problems.push(`More than one task is assigned to ${found.name}.`)
    } else assigned.set(found, task)
  }
  if (only && !assigned.has(only)) {
    problems.push(
      `The task must be assigned to ${entryOf(only)}, the teammate the user @-mentioned.`,
    )
  }
  const idle = members.filter((member) => !assigned.has(member))
  // When the user named one teammate, the others may stay idle.
  if (!only && idle.length > 0) {
    problems.push(`Every teammate needs one task. Missing: ${rosterOf(idle)}.`)
  }
  if (problems.length > 0) return refuse(problems)

  const stages = members.flatMap((member) => {
    const task = assigned.get(member)
    // Only reached when one teammate was named: otherwise an idle member has already led to a
    // refusal.
    if (!task) return []
    const { name: owner, roleId, roleName } = member
    return [{ owner, roleId, roleName, subject: task.subject, description: task.description }]
  })
  return { ok: true, stages }
}
