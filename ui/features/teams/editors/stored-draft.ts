import { isSameData } from '../../../../shared/values'
import { type AppStore, useAppStore } from '../../../store'
import { mergeEdits } from './merge-edits'

/** The draft is in the page's store, where it outlives the editor. */
interface DraftPlace<Draft> {
  read: (state: AppStore) => Draft | null
  write: (draft: Draft | null) => void
  identify: (draft: Draft) => { id: string; name: string }
}

/** What a save came to: the item as it is stored, or what stands there that the draft doesn't know. */
export type SaveOutcome<Draft, Report> =
  { draft: Draft; report: Report } | { changed: Draft | null }

/** A new one each time that a draft is opened. */
interface Opening<Draft> {
  /** The stored version that the draft goes back to; null for one that was never stored. */
  base: Draft | null
}

/**
 * The draft of an editor beside what is stored, where the user's own editor and other windows write
 * too. What the user left alone follows the files; what both have changed is replaced only when the
 * user says so.
 */
export function storedDraft<Draft extends object>(place: DraftPlace<Draft>) {
  let opening: Opening<Draft> = { base: null }
  const now = () => place.read(useAppStore.getState())
  const isSameItem = (one: Draft, other: Draft | null) =>
    other !== null && place.identify(one).id === place.identify(other).id

  function open(draft: Draft | null, base: Draft | null = null): void {
    opening = { base }
    place.write(draft)
  }

  return {
    ...place,
    now,
    open,

    /** Whether anything would be lost with the draft. */
    isEdited: () => !isSameData(now(), opening.base),

    /** Takes over what was stored since. An untouched draft goes when its item was deleted. */
    follow(entries: readonly Draft[]): void {
      const draft = now()
      if (!draft) return
      const stored = entries.find((entry) => isSameItem(entry, draft))
      if (stored) {
        const merged = mergeEdits(opening.base, draft, stored)
        opening.base = merged.base
        if (!isSameData(merged.draft, draft)) place.write(merged.draft)
      } else if (opening.base && isSameData(draft, opening.base)) open(null)
    },

    /** False when the user would rather keep what somebody else has stored meanwhile. */
    async save<Report>(
      store: (draft: Draft, base: Draft | null) => Promise<SaveOutcome<Draft, Report>>,
      mayReplace: (draft: Draft, conflicts: string[] | 'deleted') => Promise<boolean>,
    ): Promise<boolean> {
      const saving = opening
      const sent = now()
      if (!sent) return true
      let draft = sent
      let { base } = saving
      for (;;) {
        const outcome = await store(draft, base)
        if ('report' in outcome) {
          const current = now()
          // What was typed since stays; another draft may have taken its place.
          if (current && opening === saving) {
            open(mergeEdits(sent, current, outcome.draft).draft, outcome.draft)
          }
          return true
        }
        const { changed } = outcome
        const merged = changed && mergeEdits(base, draft, changed)
        const conflicts = merged ? merged.conflicts : 'deleted'
        if (conflicts.length > 0 && !(await mayReplace(draft, conflicts))) return false
        if (merged) draft = merged.draft
        base = changed
      }
    },
  }
}

export type StoredDraft<Draft extends object> = ReturnType<typeof storedDraft<Draft>>
