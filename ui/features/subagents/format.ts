/** A whole number of seconds, in milliseconds. */
export const wholeSeconds = (ms: number): number => Math.floor(ms / 1000) * 1000

export function formatSubagentDuration(ms: number): string {
  if (ms <= 0) return ''
  if (ms < 1000) return `${ms}ms`
  if (ms < 60_000) return `${(ms / 1000).toFixed(1)}s`
  const seconds = Math.floor(ms / 1000)
  return `${Math.floor(seconds / 60)}m${seconds % 60}s`
}

export function formatSubagentTokens(tokens: number): string {
  if (tokens <= 0) return ''
  if (tokens < 1000) return String(tokens)
  return `${(tokens / 1000).toFixed(tokens < 10_000 ? 1 : 0)}k`
}
