/** Text of the running answer that arrived before the part it follows. */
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
  /** The prompt before found no agent that read it: no history holds it, only the chat. */
  giveBackUnread: (() => void) | null
  historyLoad: { runtimeId: string | null; isRead: boolean; isOver: boolean } | null
  /** Each finished answer makes its streamed text void. */
  finishedAnswers: number
  /** They wait for the text before them, while it is being fetched. */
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

/** What the page knows of the session in the chat besides what the store shows. */
export const chatMemory = (): ChatMemory => memory

export function forgetChat(): void {
  memory = newMemory()
}
