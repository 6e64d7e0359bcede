/**
 * Joins the trimmed parts with single spaces; blank parts leave no gap.
 */
export const joinTranscript = (...parts: string[]): string =>
  parts
    .map((part) => part.trim())
    .filter(Boolean)
    .join(' ')
