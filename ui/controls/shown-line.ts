import { truncateTitle } from '../../shared/prompts/session-preview'

/** More than two lines of a wide window hold. */
const MAX_CHARS = 300

/**
 * A text from outside on one line or two. The browser lays out all that it is given, even if only
 * the beginning is seen: megabytes hold up the window.
 */
export const shownLine = (text: string): string => truncateTitle(text, MAX_CHARS)
