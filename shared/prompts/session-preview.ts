import { splitAttachedFiles } from './attached-files'
import { stripHandOver } from './hand-over'
import { stripInjectedPreamble } from './planning-prompt'

const MAX_PREVIEW_CHARS = 120

/** Counted in code points, so that no character is cut in half. */
export function truncateTitle(text: string, limit: number): string {
  // Enough UTF-16 units for the characters that we keep, and one more.
  const characters = [...text.slice(0, (limit + 1) * 2)]
  return characters.length > limit ? `${characters.slice(0, limit).join('')}…` : text
}

/** The user's own words and files, without the instructions that we put before them. */
export const userRequest = (prompt: string) =>
  splitAttachedFiles(stripHandOver(stripInjectedPreamble(prompt)))

/** What the user asked for, in one short line; null when the prompt is blank. */
export function sessionPreview(prompt: string): string | null {
  const { text, fileNames } = userRequest(prompt)
  const line = (text.trim() || fileNames.join(', ')).replace(/\s+/g, ' ').trim()
  return line ? truncateTitle(line, MAX_PREVIEW_CHARS) : null
}
