import { inTurn } from '../../../../shared/in-turn'
import type { CouncilConfig } from '../../../../shared/types/settings'
import { isSameData } from '../../../../shared/values'
import { useAppStore } from '../../../store'
import { saveNow } from '../save-settings'

export type CouncilChange = (saved: CouncilConfig) => Partial<CouncilConfig>

const saveInTurn = inTurn()

/** Answers why the change could not be saved, or null. */
export function saveCouncil(change: CouncilChange): Promise<string | null> {
  // The record is written whole: each change starts from what the one before has saved.
  return saveInTurn(async () => {
    const saved = useAppStore.getState().settings?.council
    const council = saved && { ...saved, ...change(saved) }
    if (!council || isSameData(council, saved)) return null
    return (await saveNow({ council })).error ?? null
  })
}
