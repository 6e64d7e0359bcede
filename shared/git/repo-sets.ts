/*
 * Validates a draft repository set, words the problem found, and picks names that don't collide.
 * Checks stop at the first failure, so the user sees one problem at a time. Names are compared
 * without regard to case throughout.
 */
import { t } from '../i18n'
import type { RepoSetMember } from '../types/git'

const MIN_REPO_SET_MEMBERS = 2

export type RepoSetDraftProblem =
  | {
      code: 'nameRequired' | 'tooFewRepositories' | 'repositoryNameRequired' | 'oneMainRepository'
    }
  | { code: 'duplicateName'; name: string }

/** The first thing to put right before a set can be saved. */
export function repoSetDraftProblem(
  name: string,
  members: readonly Pick<RepoSetMember, 'name' | 'role'>[],
): RepoSetDraftProblem | null {
  if (!name.trim()) return { code: 'nameRequired' }
  if (members.length < MIN_REPO_SET_MEMBERS) return { code: 'tooFewRepositories' }
  const taken = new Set<string>()
  for (const member of members) {
    const memberName = member.name.trim()
    if (!memberName) return { code: 'repositoryNameRequired' }
    if (taken.has(memberName.toLowerCase())) return { code: 'duplicateName', name: memberName }
    taken.add(memberName.toLowerCase())
  }
  // Reached only once every name is filled in and unique; no main and several mains give the same
  // problem.
  const mains = members.filter(({ role }) => role === 'main').length
  return mains === 1 ? null : { code: 'oneMainRepository' }
}

export function describeRepoSetDraftProblem(problem: RepoSetDraftProblem): string {
  if (problem.code === 'duplicateName') {
    return t('repoSets.errors.duplicateName', { name: problem.name })
  }
  // The code is part of the translation key, so renaming one means renaming its message too.
  return t(`repoSets.errors.${problem.code}`, { minimum: MIN_REPO_SET_MEMBERS })
}

/**
 * A free name comes back unchanged; "api" with "API" and "api-2" taken gives "api-3".
 */
export function uniqueRepoName(name: string, taken: readonly string[]): string {
  const used = new Set(taken.map((other) => other.toLowerCase()))
  let free = name
  for (let suffix = 2; used.has(free.toLowerCase()); suffix++) free = `${name}-${suffix}`
  return free
}
