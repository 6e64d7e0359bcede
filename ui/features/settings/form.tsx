import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from 'react'
import type { TextKey } from '../../../shared/i18n'
import type { PermissionScope } from '../../../shared/types/permissions'
import type { AppSettings } from '../../../shared/types/settings'
import { useAppStore } from '../../store'
import { settingOf } from '../../store/settings/setting'

export type SizeSetting = 'fontSize' | 'terminalFontSize' | 'codeEditorFontSize'

/** Why the last attempt to save or move permission rules came to nothing, and in which tab. */
export interface RulesProblem {
  scope: PermissionScope
  text: string
}

/** A section with edits that only its own button saves. */
interface UnsavedSection {
  title: TextKey
  show: () => void
}

/** What lives as long as the screen; all other edits are in the store's draft. */
interface SettingsForm {
  /** Where sliders stand that were moved but not confirmed. */
  sizes: Partial<Pick<AppSettings, SizeSetting>>
  moveSize: (key: SizeSetting, value: number) => void
  /** A slider that was moved after the saving began is for the next time. */
  settleSizes: (saved: SettingsForm['sizes']) => void
  rulesProblem: RulesProblem | null
  setRulesProblem: (problem: RulesProblem | null) => void
  unsaved: UnsavedSection[]
}

const SettingsFormContext = createContext<SettingsForm | null>(null)

/** Answers how to take the note back. Apart from the form, so that no slider draws these sections. */
export const NoteUnsavedContext = createContext((_section: UnsavedSection) => () => {})

/** A change draws only what reads it: the sections are many, and a slider moves fast. */
export function SettingsFormProvider({ children }: { children: ReactNode }) {
  const [sizes, setSizes] = useState<SettingsForm['sizes']>({})
  const [rulesProblem, setRulesProblem] = useState<RulesProblem | null>(null)
  const [unsaved, setUnsaved] = useState<UnsavedSection[]>([])
  const noteUnsaved = useCallback((section: UnsavedSection) => {
    setUnsaved((sections) => [...sections, section])
    return () => setUnsaved((sections) => sections.filter((other) => other !== section))
  }, [])
  const form = useMemo<SettingsForm>(
    () => ({
      sizes,
      moveSize: (key, value) => setSizes((moved) => ({ ...moved, [key]: value })),
      settleSizes: (saved) => setSizes((now) => (now === saved ? {} : now)),
      rulesProblem,
      setRulesProblem,
      unsaved,
    }),
    [sizes, rulesProblem, unsaved],
  )
  return (
    <SettingsFormContext value={form}>
      <NoteUnsavedContext value={noteUnsaved}>{children}</NoteUnsavedContext>
    </SettingsFormContext>
  )
}

export function useSettingsForm(): SettingsForm {
  const form = useContext(SettingsFormContext)
  if (!form) throw new Error('Only the settings screen holds this')
  return form
}

/** A setting as the screen shows it, and how to draft another value. */
export function useSetting<Key extends keyof AppSettings>(
  key: Key,
): [AppSettings[Key], (value: AppSettings[Key]) => void] {
  const value = useAppStore((state) => settingOf(state, key))
  return [value, (next) => useAppStore.getState().setSettingsDraft({ [key]: next })]
}
