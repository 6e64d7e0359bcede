import { createContext, type ReactNode, useContext, useMemo, useState } from 'react'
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

/** What lives as long as the screen; all other edits are in the store's draft. */
interface SettingsForm {
  /** Where sliders stand that were moved but not confirmed. */
  sizes: Partial<Pick<AppSettings, SizeSetting>>
  moveSize: (key: SizeSetting, value: number) => void
  /** A slider that was moved after the saving began is for the next time. */
  settleSizes: (saved: SettingsForm['sizes']) => void
  rulesProblem: RulesProblem | null
  setRulesProblem: (problem: RulesProblem | null) => void
}

const SettingsFormContext = createContext<SettingsForm | null>(null)

/** A change draws only what reads it: the sections are many, and a slider moves fast. */
export function SettingsFormProvider({ children }: { children: ReactNode }) {
  const [sizes, setSizes] = useState<SettingsForm['sizes']>({})
  const [rulesProblem, setRulesProblem] = useState<RulesProblem | null>(null)
  const form = useMemo<SettingsForm>(
    () => ({
      sizes,
      moveSize: (key, value) => setSizes((moved) => ({ ...moved, [key]: value })),
      settleSizes: (saved) => setSizes((now) => (now === saved ? {} : now)),
      rulesProblem,
      setRulesProblem,
    }),
    [sizes, rulesProblem],
  )
  return <SettingsFormContext value={form}>{children}</SettingsFormContext>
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
