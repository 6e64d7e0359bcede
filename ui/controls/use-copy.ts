import { useEffect, useState } from 'react'

/** Copies a text and tells so for a moment, unless the clipboard has refused it. */
export function useCopy(feedbackMs = 1500) {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), feedbackMs)
    return () => clearTimeout(timer)
  }, [isCopied, feedbackMs])

  async function copy(text: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(text)
      setCopied(true)
    } catch {
      // Without the right to write, the text simply isn't copied.
    }
  }
  return { isCopied, copy }
}
