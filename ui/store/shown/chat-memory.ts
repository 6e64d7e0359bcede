/** A piece of streamed text that arrived before the text preceding it. */
export interface StreamedDelta {
  field: 'streamingContent' | 'streamingThinking'
  delta: string
  offset: number | undefined
}

interface ChatMemory {
  /** The last answer of the current agent run ended in an error. */
  hasTurnFailed: boolean
  /** The session's file when its agent last ended. */
  endedFile: string | null
  latestPrompt: { hasRun: boolean; isAccepted: boolean; giveBack: () => void } | null
  /** Restores the previous prompt as a draft. Set when no agent read it, so no history has it. */
  giveBackUnread: (() => void) | null
  historyLoad: { runtimeId: string | null; isRead: boolean; isOver: boolean } | null
  /** Counted so that a fetch of streamed text can tell that its answer has finished meanwhile. */
  finishedAnswers: number
  /** Deltas held back while the text before them is being fetched. */
  awaitingDeltas: StreamedDelta[] | null
}

const newMemory = (): ChatMemory => ({
  hasTurnFailed: false,
  endedFile: null,
  latestPrompt: null,
  giveBackUnread: null,
  historyLoad: null,
  finishedAnswers: 0,
  awaitingDeltas: null,
})

let memory = newMemory()

/** State of the shown session that no view draws, and so is kept outside the store. */
export const chatMemory = (): ChatMemory => memory

export function forgetChat(): void {
  memory = newMemory()
}
