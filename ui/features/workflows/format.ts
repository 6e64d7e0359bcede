// The same in every language. What is absent or nothing gives no text.

export function formatTokens(total = 0): string {
  if (total <= 0) return ''
  if (total < 1000) return `${total} tok`
  const thousands =
    total < 10_000 ? (Math.round(total / 100) / 10).toFixed(1) : Math.round(total / 1000)
  return `${thousands}k tok`
}

export function formatCost(cost = 0): string {
  return cost > 0 ? `$${cost.toFixed(cost < 0.01 ? 4 : 2)}` : ''
}

export function formatDuration(ms = 0): string {
  if (ms <= 0) return ''
  if (ms < 60_000) return `${Math.round(ms / 1000)}s`
  return `${Math.floor(ms / 60_000)}m ${Math.floor((ms % 60_000) / 1000)}s`
}
