/*
 * Keeps the sidebar between 240 and 560 wide whatever value comes in, and lists the chat widths
 * that can be chosen.
 */
import type { ChatWidth } from '../types/settings'

export const DEFAULT_SIDEBAR_WIDTH = 320
const MIN_SIDEBAR_WIDTH = 240
const MAX_SIDEBAR_WIDTH = 560

export const CHAT_WIDTHS = ['normal', 'full'] as const satisfies readonly ChatWidth[]
export const DEFAULT_CHAT_WIDTH: ChatWidth = 'normal'

export function clampSidebarWidth(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return DEFAULT_SIDEBAR_WIDTH
  // Numbers out of range go to the nearer bound, so 100 gives 240 and 900 gives 560.
  return Math.round(Math.min(MAX_SIDEBAR_WIDTH, Math.max(MIN_SIDEBAR_WIDTH, value)))
}

/** The width to show: the one under the pointer, else the stored one. */
export const resolveSidebarWidth = (dragged: number | null, stored?: number | null): number =>
  clampSidebarWidth(dragged ?? stored)
