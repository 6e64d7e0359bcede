import { expectSuccess, formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { generateId } from '../../ids'
import { draftOfPrompt, type SendPromptOptions } from '../../model/prompts/compose-prompt'
import { addFailure } from '../chat/messages'
import { chatMemory } from '../shown/chat-memory'
import { whileShown } from '../shown/questions'
import type { GetStore, SetStore, Slice } from '../store'
import { shownWorkspaceId } from './composer'
import { deliverPrompt } from './deliver'
import { consumeLocalEcho, recordLocalEcho } from './local-echoes'
import { holdSendQueue } from './queued'
import { watchStoppedSteers } from './stopped-steers'
import { noteStop, stopUnderWay } from './stops'

export interface PromptsSlice {
  /** Starts a turn with the prompt, or steers the one that runs. */
  sendPrompt: (message: string, options?: SendPromptOptions) => Promise<void>
  sendSteer: (message: string) => Promise<void>
  sendFollowUp: (message: string) => Promise<void>
  abort: () => Promise<void>
}

export const createPromptsSlice: Slice<PromptsSlice> = (set, get) => ({
  sendPrompt: async (message, options) => {
    const workspaceId = shownWorkspaceId(get())
    if (stopUnderWay(get())) {
      // It waits where the user sees it.
      const { text, attachments } = draftOfPrompt({ message, options })
      const id = generateId()
      get().queuePrompt(workspaceId, text, attachments, id)
      void get().sendQueuedPromptNow(workspaceId, id)
      return
    }
    if (await deliverPrompt(set, get, { message, options })) return
    get().returnToComposer(workspaceId, draftOfPrompt({ message, options }))
  },
  sendSteer: (message) => sendToTurn(get, message, 'steer', 'store.messages.steerError'),
  sendFollowUp: (message) => sendToTurn(get, message, 'followUp', 'store.messages.followUpError'),
  abort: () => noteStop(get(), stopTurn(set, get)),
})

async function stopTurn(set: SetStore, get: GetStore): Promise<void> {
  // First, so that the end of the stopped turn sends nothing.
  holdSendQueue(set, get)
  const returnUnread = watchStoppedSteers(set, get)
  const isShown = whileShown(get)
  const { latestPrompt } = chatMemory()
  try {
    expectSuccess(await window.vellDesktop.commands.abort())
    // At the end of the turn, the next prompt may have gone out already.
    if (isShown() && chatMemory().latestPrompt === latestPrompt) set({ isStreaming: false })
    returnUnread()
  } catch {
    // The turn goes on, and the chat shows it.
  }
}

async function sendToTurn(
  get: GetStore,
  message: string,
  command: 'steer' | 'followUp',
  failure: 'store.messages.steerError' | 'store.messages.followUpError',
): Promise<void> {
  recordLocalEcho(message)
  try {
    expectSuccess(await window.vellDesktop.commands[command](message))
  } catch (error) {
    consumeLocalEcho(message)
    addFailure(get, t(failure, { detail: formatIpcError(error) }))
  }
}
