import { createKeptState } from '../kept-state'

export type ActionKind = 'commit' | 'commitPush' | 'push' | 'pr'

export interface Feedback {
  message: string
  link: string | null
}

/** The action that runs in a folder, or what became of the last one. */
export interface Progress {
  busy?: ActionKind
  feedback?: Feedback
  error?: string
  /** The action ended while its view was away. */
  wasMissed?: boolean
}

export const progressByFolder = createKeptState<Progress>()

/** An action that runs stays known. */
export function dropOutcome(folder: string): void {
  const busy = progressByFolder.get(folder)?.busy
  progressByFolder.set(folder, busy && { busy })
}
