import type {
  BuiltinModelsReport,
  ModelsConfig,
  ModelsFileInfo,
  ModelsReadResult,
} from '../../../shared/types/extensions'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import {
  type CustomProviderRow,
  hiddenModelsProblems,
  rowsToConfig,
  validateModelsConfig,
} from '../../model/agent-models/models-config'
import { createStaleGuard } from '../stale-guard'
import type { AppStore, Slice } from '../store'

/** Edited providers, with the file as it was when the editing began. */
export interface CustomModelsDraft {
  location: ModelsFileInfo
  basis: ModelsConfig
  rows: CustomProviderRow[]
}

export type CustomModelsSaved =
  | { ok: true }
  /** Outdated: somebody else has changed the file meanwhile. */
  | { ok: false; errors: string[]; isOutdated?: boolean }

export interface ModelFilesSlice {
  /** The engine's own models file as it was read. */
  customModels: ModelsConfig | null
  customModelsError: string | null
  customModelsFile: ModelsFileInfo | null
  /** Unsaved edits, by the file that they are for. */
  customModelsDrafts: Readonly<Record<string, CustomModelsDraft>>
  builtinModels: Exclude<BuiltinModelsReport, { error: string }> | null
  builtinModelsError: string | null
  builtinModelsLoading: boolean
  loadCustomModels: () => Promise<void>
  /** A failed write reaches the caller; problems of the edited file are answered. */
  saveCustomModels: (draft: CustomModelsDraft) => Promise<CustomModelsSaved>
  editCustomModels: (draft: CustomModelsDraft) => void
  dropCustomModelsDraft: (file: string) => void
  loadBuiltinModels: (force?: boolean) => Promise<void>
}

const customModelsLoads = createStaleGuard()
const builtinModelsLoads = createStaleGuard()

export const createModelFilesSlice: Slice<ModelFilesSlice> = (set, get) => ({
  customModels: null,
  customModelsError: null,
  customModelsFile: null,
  customModelsDrafts: {},
  builtinModels: null,
  builtinModelsError: null,
  builtinModelsLoading: false,
  loadCustomModels: async () => {
    const isLatest = customModelsLoads.begin()
    try {
      const read = await window.vellDesktop.models.read()
      if (!isLatest() || isSameModelsFile(get(), read)) return
      set({
        customModels: read.error === undefined ? read.config : null,
        customModelsError: read.error ?? null,
        customModelsFile: read.location,
      })
    } catch (error) {
      if (!isLatest()) return
      set({ customModels: null, customModelsError: formatIpcError(error), customModelsFile: null })
    }
  },
  saveCustomModels: async ({ location, basis, rows }) => {
    const config = rowsToConfig(basis, rows)
    const errors = [...validateModelsConfig(config), ...hiddenModelsProblems(basis, rows)]
    if (errors.length > 0) return { ok: false, errors }
    const written = await window.vellDesktop.models.write(config, location.engine, basis)
    if (!written.success) {
      const { error, isOutdated } = written
      return { ok: false, errors: [error || t('store.messages.writeFailed')], isOutdated }
    }
    // Until it is read again, the file is known to hold this.
    if (get().customModelsFile?.file === location.file) set({ customModels: config })
    const newer = get().customModelsDrafts[location.file]
    if (newer && newer.rows !== rows) {
      // What was typed meanwhile now stands on the file as it was written.
      const keys = new Map(rows.map(({ id, key }) => [id, key.trim()]))
      const rebased = newer.rows.map((row) => ({ ...row, origin: keys.get(row.id) }))
      get().editCustomModels({ location, basis: config, rows: rebased })
    } else get().dropCustomModelsDraft(location.file)
    await get().loadCustomModels()
    void get().loadBuiltinModels(true)
    return { ok: true }
  },
  editCustomModels: (draft) =>
    set(({ customModelsDrafts }) => ({
      customModelsDrafts: { ...customModelsDrafts, [draft.location.file]: draft },
    })),
  dropCustomModelsDraft: (file) =>
    set(({ customModelsDrafts: { [file]: _, ...customModelsDrafts } }) => ({ customModelsDrafts })),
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
      settle({ builtinModels: null, builtinModelsError: formatIpcError(error) })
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
