let failed = false

/** Whether the last answer of the current agent run ended in an error. */
export const turnFailed = (): boolean => failed

export function noteTurnFailure(isFailure: boolean): void {
  failed = isFailure
}

export function forgetTurnFailure(): void {
  failed = false
}
