import { useMemo } from 'react'
import { useTranslation } from '../i18n'
import { useAppStore } from '../store'
import { type GuiCommand, guiCommands } from './actions'
import { type SlashCommand, withGuiCommands } from './catalogue'

/** The commands of the running agent and the application's own. */
export function useCommandCatalog(): { builtins: GuiCommand[]; allCommands: SlashCommand[] } {
  const { t } = useTranslation()
  const commands = useAppStore((state) => state.commands)
  const vellEngine = useAppStore((state) => state.vellEngine)
  const activeWorkspace = useAppStore((state) => state.activeWorkspace)
  return useMemo(() => {
    const builtins = guiCommands({ ...useAppStore.getState(), vellEngine, activeWorkspace }, t)
    return { builtins, allCommands: withGuiCommands(commands, builtins) }
  }, [commands, vellEngine, activeWorkspace, t])
}
