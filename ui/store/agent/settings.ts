import type { PermissionMode } from '../../../shared/types/permissions'
import { isRecord } from '../../../shared/values'
import { expectSuccess, formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { addFailure } from '../chat/messages'
import { whileShown } from '../shown/questions'
import { type ReportedModel, readModel } from '../shown/reported'
import type { Slice } from '../store'

export interface SlashCommand {
  name: string
  description: string
  source: string
}

/** How the agent works: its model, thinking level, permission mode and commands. */
export interface AgentSettingsSlice {
  commands: SlashCommand[]
  setModel: (provider: string, modelId: string) => Promise<void>
  saveDefaultModel: (provider: string, modelId: string) => Promise<void>
  cycleModel: () => Promise<void>
  listModels: () => Promise<ReportedModel[]>
  setThinkingLevel: (level: string) => Promise<void>
  cycleThinkingLevel: () => Promise<void>
  compactContext: () => Promise<void>
  setPermissionMode: (mode: PermissionMode) => Promise<void>
  loadCommands: () => Promise<void>
}

export const createAgentSettingsSlice: Slice<AgentSettingsSlice> = (set, get) => {
  const saveThinkingLevel = async (defaultThinkingLevel: string) => {
    try {
      await get().saveSettings({ defaultThinkingLevel })
    } catch {
      // The agent has the level all the same.
    }
    await get().refreshSessionState()
  }

  return {
    commands: [],
    setModel: async (provider, modelId) => {
      const isShown = whileShown(get)
      try {
        if (get().vellStatus !== 'running') {
          await get().saveDefaultModel(provider, modelId)
          return
        }
        // Before the agent answers: by then the user may type elsewhere.
        set({ composerFocusRequested: true })
        expectSuccess(await window.vellDesktop.model.set(provider, modelId))
      } catch (error) {
        if (isShown())
          addFailure(get, t('store.messages.modelError', { detail: formatIpcError(error) }))
        return
      }
      try {
        await get().saveDefaultModel(provider, modelId)
      } catch {
        // The agent has the model all the same.
      }
      void get().refreshSessionState()
    },
    saveDefaultModel: async (defaultProvider, defaultModel) => {
      await get().saveSettings({ defaultProvider, defaultModel })
    },
    cycleModel: async () => {
      try {
        expectSuccess(await window.vellDesktop.model.cycle())
        await get().refreshSessionState()
      } catch {
        // The agent keeps its model, and the composer shows which.
      }
    },
    listModels: async () => {
      const isCurrent = whileShown(get)
      if (get().vellStatus !== 'running') await get().startVell()
      if (isCurrent() && get().vellStatus === 'running') {
        const reply = await window.vellDesktop.model.listAvailable().catch(() => null)
        const models = reply?.success ? reply.data?.models : undefined
        if (isCurrent() && Array.isArray(models)) {
          return models.map(readModel).filter((model) => model !== undefined)
        }
      }
      throw new Error(t('models.selector.loadFailed'))
    },
    setThinkingLevel: async (level) => {
      try {
        expectSuccess(await window.vellDesktop.thinking.setLevel(level))
        await saveThinkingLevel(level)
      } catch {
        // The agent keeps its level, and the composer shows which.
      }
    },
    cycleThinkingLevel: async () => {
      try {
        expectSuccess(await window.vellDesktop.thinking.cycleLevel())
        const state = await window.vellDesktop.session.getState()
        const level = state?.success ? state.data?.thinkingLevel : undefined
        if (level) await saveThinkingLevel(level)
      } catch {
        // The agent keeps its level, and the composer shows which.
      }
    },
    compactContext: async () => {
      try {
        await window.vellDesktop.session.compact()
        void get().refreshSessionState()
        void get().refreshSessionStats()
      } catch {
        // The agent's own events tell how the compaction went.
      }
    },
    setPermissionMode: async (permissionMode) => {
      if (get().settings?.permissionMode === permissionMode) return
      const isShown = whileShown(get)
      if (!(await get().confirmSessionChange('permissionMode'))) return
      await get().saveSettings({ permissionMode })
      // A looser mode that waits in the settings screen must not follow a stricter one.
      const { permissionMode: _, ...settingsDraft } = get().settingsDraft
      set({ settingsDraft })
      // Main restarts the idle agents whose mode has changed, but it lets a turn come to its end.
      const { isStreaming, vellStatus, sessionRuntimes, activeSessionRuntimeId, restartVell } =
        get()
      const { owesAnswer = false } = sessionRuntimes[activeSessionRuntimeId ?? ''] ?? {}
      const isAtWork = isStreaming || owesAnswer
      if (vellStatus === 'running' && isAtWork && isShown()) await restartVell()
    },
    loadCommands: async () => {
      const isShown = whileShown(get)
      const raw = await window.vellDesktop.vellCommands.list().catch(() => [])
      if (isShown()) set({ commands: normalizeVellCommands(raw) })
    },
  }
}

export function normalizeVellCommands(raw: unknown): SlashCommand[] {
  if (!Array.isArray(raw)) return []
  return raw
    .filter(isRecord)
    .map(({ name, description, source }) => ({
      name: String(name ?? ''),
      description: String(description ?? ''),
      source: typeof source === 'string' ? source : 'extension',
    }))
    .filter(({ name }) => name !== '')
}
