import { isTimeOfSave } from '../../../../shared/teams/role-rules'
import { isRecord, isSameData } from '../../../../shared/values'

type Fields = Record<string, unknown>

interface Merged<Draft> {
  draft: Draft
  /** The stored version that the draft goes back to. Where both have changed a field it is the old one. */
  base: Draft
  /** Fields that were changed here and there, and not alike. */
  conflicts: string[]
}

/**
 * Joins a draft with what somebody else has stored since it was made of `base`: a field that the
 * user left alone follows, any other keeps the user's edit. Without a base all counts as edited.
 */
export function mergeEdits<Draft extends object>(
  base: Draft | null,
  draft: Draft,
  stored: Draft,
): Merged<Draft> {
  const merged = { draft: {} as Fields, base: {} as Fields, conflicts: [] as string[] }
  for (const [field, mine] of Object.entries(draft)) {
    const before = (base as Fields | null)?.[field]
    const theirs = (stored as Fields)[field]
    if (isRecord(mine) && isRecord(theirs)) {
      const inner = mergeEdits(isRecord(before) ? before : null, mine, theirs)
      merged.draft[field] = inner.draft
      merged.base[field] = inner.base
      merged.conflicts.push(...inner.conflicts)
      continue
    }
    const isFollowing = isTimeOfSave(field) || isSameData(mine, before) || isSameData(mine, theirs)
    const isConflict = !isFollowing && !isSameData(before, theirs)
    merged.draft[field] = isFollowing ? theirs : mine
    merged.base[field] = isConflict ? before : theirs
    if (isConflict) merged.conflicts.push(field)
  }
  return merged as unknown as Merged<Draft>
}
