const SECOND = 1000
const MINUTE = 60 * SECOND

export function formatDuration(ms: number): string {
  if (ms < SECOND) return `${ms}ms`
  if (ms < MINUTE) return `${(ms / SECOND).toFixed(1)}s`
  return `${Math.floor(ms / MINUTE)}m ${Math.floor((ms % MINUTE) / SECOND)}s`
}
