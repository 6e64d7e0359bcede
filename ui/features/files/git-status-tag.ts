/*
 * Turns the two status letters of a git entry into one tag; the first test that matches wins.
 */
import type { GitStatusEntry } from '../../../shared/types/files'

/** Three letters for what happened to a file. */
export function formatGitStatus({ index, worktree, isStaged }: GitStatusEntry): string {
  if (index === '?' && worktree === '?') return 'NEW'
  // Deletion is tested first: index 'A' with worktree 'D' gives DEL, not ADD.
  if (index === 'D' || worktree === 'D') return 'DEL'
  if (index === 'A') return 'ADD'
  if (index === 'R') return 'REN'
  if (index === 'M' || worktree === 'M') return isStaged ? 'STG' : 'MOD'
  return 'CHG'
}
