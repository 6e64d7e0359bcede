import { generateId } from '../../ids'
import type { Slice } from '../store'

export interface ConfirmRequest {
  title?: string
  message: string
  confirmLabel?: string
  cancelLabel?: string
  /** The confirm button destroys something, so cancelling has the first focus. */
  danger?: boolean
  /** The sessions whose agents the action ends. */
  endedRuntimes?: string[]
  /** It comes while the user may be typing: no key that was meant for something else answers it. */
  unasked?: boolean
}

export interface ConfirmSlice {
  confirmRequest: (ConfirmRequest & { id: string; resolve: (confirmed: boolean) => void }) | null
  /** Asks the user; a question already shown counts as declined. */
  requestConfirm: (request: ConfirmRequest) => Promise<boolean>
  resolveConfirm: (confirmed: boolean) => void
}

export const createConfirmSlice: Slice<ConfirmSlice> = (set, get) => ({
  confirmRequest: null,
  requestConfirm: (request) => {
    get().confirmRequest?.resolve(false)
    return new Promise((resolve) =>
      set({ confirmRequest: { ...request, id: generateId(), resolve } }),
    )
  },
  resolveConfirm: (confirmed) => {
    get().confirmRequest?.resolve(confirmed)
    set({ confirmRequest: null })
  },
})
