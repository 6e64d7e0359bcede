export const DEFAULT_TERMINAL_HEIGHT = 256
const MIN_TERMINAL_HEIGHT = 120
const MAX_TERMINAL_HEIGHT_RATIO = 0.8

/** In a low window the conversation keeps its share. */
export function clampTerminalHeight(height: number, availableHeight: number): number {
  const most = MAX_TERMINAL_HEIGHT_RATIO * Math.max(0, availableHeight)
  return Math.min(most, Math.max(MIN_TERMINAL_HEIGHT, height))
}
