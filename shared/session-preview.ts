const MAX_PREVIEW_CHARS = 120

/** Counted in code points, so that no character is cut in half. */
export function truncateTitle(text: string, limit: number): string {
  // Enough UTF-16 units for the characters that we keep, and one more.
  const characters = [...text.slice(0, (limit + 1) * 2)]
  return characters.length > limit ? `${characters.slice(0, limit).join('')}…` : text
}

/** A prompt in one short line; null when it is blank. */
export function sessionPreview(prompt: string): string | null {
  const line = prompt.replace(/\s+/g, ' ').trim()
  return line ? truncateTitle(line, MAX_PREVIEW_CHARS) : null
}
