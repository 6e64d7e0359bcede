import type { UpdateInfo } from '../../../shared/types/system'
import type { Slice } from '../store'

export interface UpdatesSlice {
  updateInfo: UpdateInfo | null
  updateDismissed: boolean
  checkForUpdates: () => Promise<void>
  dismissUpdate: () => void
}

export const createUpdatesSlice: Slice<UpdatesSlice> = (set) => ({
  updateInfo: null,
  updateDismissed: false,
  checkForUpdates: async () => {
    try {
      const updateInfo = await window.vellDesktop.updates.check()
      if (updateInfo.updateAvailable) set({ updateInfo, updateDismissed: false })
    } catch {
      // The next start asks again.
    }
  },
  dismissUpdate: () => set({ updateDismissed: true }),
})
