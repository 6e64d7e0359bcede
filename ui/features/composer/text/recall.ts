/** An earlier prompt shown in the field, and what it covers. */
export interface Recall {
  index: number
  draft: string
}

/** The next older prompt than the one shown; the oldest stays. */
export function recallOlder(
  recall: Recall | null,
  history: readonly string[],
  text: string,
): Recall | null {
  if (history.length === 0) return recall
  const from = Math.min(recall?.index ?? history.length, history.length)
  return { index: Math.max(0, from - 1), draft: recall?.draft ?? text }
}

/** The next newer prompt; null after the newest, where the draft comes back. */
export function recallNewer(recall: Recall, history: readonly string[]): Recall | null {
  return recall.index + 1 < history.length ? { ...recall, index: recall.index + 1 } : null
}
