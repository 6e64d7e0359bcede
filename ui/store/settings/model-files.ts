import type {
  BuiltinModelsReport,
  ModelsConfig,
  ModelsFileInfo,
  ModelsReadResult,
} from '../../../shared/types/extensions'
import { messageOf } from '../../../shared/values'
import { t } from '../../i18n'
import { mergeModelsConfig, validateModelsConfig } from '../../model/agent-models/models-config'
import { createStaleGuard } from '../stale-guard'
import type { AppStore, Slice } from '../store'

export interface ModelFilesSlice {
  /** The engine's own models file as it was read. */
  customModels: ModelsConfig | null
  customModelsError: string | null
  customModelsFile: ModelsFileInfo | null
  /** The editor holds unsaved edits; nothing is read meanwhile. */
  customModelsEdited: boolean
  builtinModels: Exclude<BuiltinModelsReport, { error: string }> | null
  builtinModelsError: string | null
  builtinModelsLoading: boolean
  loadCustomModels: () => Promise<void>
  /** A failed write reaches the caller; problems of the edited file are answered. */
  saveCustomModels: (
    edited: ModelsConfig,
  ) => Promise<{ ok: true } | { ok: false; errors: string[] }>
  setCustomModelsEdited: (edited: boolean) => void
  loadBuiltinModels: (force?: boolean) => Promise<void>
}

const customModelsLoads = createStaleGuard()
const builtinModelsLoads = createStaleGuard()

export const createModelFilesSlice: Slice<ModelFilesSlice> = (set, get) => ({
  customModels: null,
  customModelsError: null,
  customModelsFile: null,
  customModelsEdited: false,
  builtinModels: null,
  builtinModelsError: null,
  builtinModelsLoading: false,
  loadCustomModels: async () => {
    const isLatest = customModelsLoads.begin()
    const isWanted = () => isLatest() && !get().customModelsEdited
    try {
      const read = await window.vellDesktop.models.read()
      if (!isWanted() || isSameModelsFile(get(), read)) return
      set({
        customModels: read.error === undefined ? read.config : null,
        customModelsError: read.error ?? null,
        customModelsFile: read.location,
      })
    } catch (error) {
      if (!isWanted()) return
      set({ customModels: null, customModelsError: messageOf(error), customModelsFile: null })
    }
  },
  saveCustomModels: async (edited) => {
    const errors = validateModelsConfig(edited)
    if (errors.length > 0) return { ok: false, errors }
    const { customModels, customModelsError, customModelsFile } = get()
    // It would take the place of a file that nobody could read.
    if (customModelsError !== null) return { ok: false, errors: [customModelsError] }
    if (!customModelsFile) {
      return { ok: false, errors: [t('store.messages.modelsFileNotLoaded')] }
    }
    const merged = mergeModelsConfig(customModels ?? { providers: {} }, edited)
    const written = await window.vellDesktop.models.write(merged, customModelsFile.engine)
    if (!written.success) {
      return { ok: false, errors: [written.error || t('store.messages.writeFailed')] }
    }
    set({ customModelsEdited: false })
    await get().loadCustomModels()
    await get().loadBuiltinModels(true)
    return { ok: true }
  },
  setCustomModelsEdited: (customModelsEdited) => set({ customModelsEdited }),
  loadBuiltinModels: async (force = false) => {
    const isLatest = builtinModelsLoads.begin()
    set({ builtinModelsLoading: true })
    const settle = (result: Pick<AppStore, 'builtinModels' | 'builtinModelsError'>) => {
      if (isLatest()) set({ ...result, builtinModelsLoading: false })
    }
    try {
      const report = await window.vellDesktop.models.readBuiltin(force)
      settle(
        report.error === undefined
          ? { builtinModels: report, builtinModelsError: null }
          : { builtinModels: null, builtinModelsError: report.error },
      )
    } catch (error) {
      settle({ builtinModels: null, builtinModelsError: messageOf(error) })
    }
  },
})

/** So that reading the same again leaves the editor's data alone. */
function isSameModelsFile(
  { customModels, customModelsError, customModelsFile }: AppStore,
  read: ModelsReadResult,
): boolean {
  return (
    read.error === undefined &&
    customModelsError === null &&
    customModelsFile?.file === read.location.file &&
    JSON.stringify(customModels) === JSON.stringify(read.config)
  )
}
