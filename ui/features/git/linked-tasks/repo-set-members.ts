/*
 * Changes the members of a set without touching the list passed in, and keeps one of them main as
 * long as there are any.
 */
import { uniqueRepoName } from '../../../../shared/git/repo-sets'
import type { RepoFolder, RepoSetMember } from '../../../../shared/types/git'

type Members = readonly RepoSetMember[]

/**
 * Expects an index within the list; one outside it would make every member linked.
 */
export const setMainRepoSetMember = (members: Members, main: number): RepoSetMember[] =>
  members.map((member, index) => ({ ...member, role: index === main ? 'main' : 'linked' }))

/** The first one is the main one. */
export function addRepoSetMember(members: Members, { path, name }: RepoFolder): RepoSetMember[] {
  // The name is made unique against these, so a second api joins as api-2.
  const taken = members.map((member) => member.name)
  const role = members.length === 0 ? 'main' : 'linked'
  return [...members, { name: uniqueRepoName(name, taken), sourcePath: path, role }]
}

export function removeRepoSetMember(members: Members, removed: number): RepoSetMember[] {
  const left = members.filter((_, index) => index !== removed)
  // If the main one was removed, the first of the rest takes over; an empty list stays empty.
  return left.some(({ role }) => role === 'main') ? left : setMainRepoSetMember(left, 0)
}

/**
 * Takes the name as typed, without making it unique, so a clash can exist while the user is still
 * writing.
 */
export const renameRepoSetMember = (
  members: Members,
  renamed: number,
  name: string,
): RepoSetMember[] =>
  members.map((member, index) => (index === renamed ? { ...member, name } : member))
