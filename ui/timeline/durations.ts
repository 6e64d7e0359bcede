const SECOND = 1000
const MINUTE = 60 * SECOND

export function formatDuration(ms: number): string {
  if (ms < SECOND) return `${ms}ms`
  if (ms < MINUTE) return `${(ms / SECOND).toFixed(1)}s`
  return `${Math.floor(ms / MINUTE)}m ${Math.floor((ms % MINUTE) / SECOND)}s`
}

export const formatTimestamp = (timestamp: number, language: string): string =>
  new Intl.DateTimeFormat(language, {
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
  }).format(timestamp)
