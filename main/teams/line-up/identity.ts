import { isTeamId, isValidTeamName } from '../../../shared/teams/role-rules'
import type { TeamIssue } from '../../../shared/types/teams'
import { check } from '../../base/arguments'

interface Named {
  id: string
  name: string
}

const folded = (name: string) => name.trim().toLowerCase()

function nameIssue({ id, name }: Named, others: readonly Named[]): string | null {
  if (!name.trim()) return 'nameRequired'
  if (!isValidTeamName(name)) return 'nameInvalid'
  const clashes = others.some((one) => one.id !== id && folded(one.name) === folded(name))
  return clashes ? 'nameDuplicate' : null
}

/** What roles and squads must have alike: an id that stays, and a name of their own. */
export function identityIssues(
  item: Named,
  others: readonly Named[],
  idFromDirectory?: string,
): TeamIssue[] {
  const { id, name } = item
  const code = nameIssue(item, others)
  return [
    ...(isTeamId(id) ? [] : [{ code: 'idInvalid', detail: id }]),
    ...(idFromDirectory !== undefined && idFromDirectory !== id
      ? [{ code: 'idMutable', detail: id }]
      : []),
    ...(code ? [{ code, ...(code !== 'nameRequired' && { detail: name }) }] : []),
  ]
}

/** Refuses a save for any issue. The page finds the codes behind the prefix. */
export const checkIssues = (
  prefix: 'role-invalid' | 'squad-invalid',
  issues: readonly TeamIssue[],
): void => check(issues.length === 0, `${prefix}:${issues.map(({ code }) => code).join(',')}`)
