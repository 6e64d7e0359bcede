const MAX_NOTED = 20

const noted = new Map<string, string>()

/** Notes what the user wrote where the prompt says more, in case it comes back unsent. */
export function noteOwnWords(prompt: string, words: string): void {
  noted.delete(prompt)
  noted.set(prompt, words)
  const [oldest] = noted.keys()
  if (noted.size > MAX_NOTED && oldest !== undefined) noted.delete(oldest)
}

export const ownWordsOf = (prompt: string): string => noted.get(prompt) ?? prompt
