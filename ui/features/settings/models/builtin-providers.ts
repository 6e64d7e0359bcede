import { foldText } from '../../../../shared/text/fold-text'
import type { BuiltinProvider } from '../../../../shared/types/extensions'

/** 131072 as "131.1K"; a dash for what nobody knows. */
export function formatTokenCount(count: number | null): string {
  if (count === null || !Number.isFinite(count) || count <= 0) return '—'
  const [unit, suffix] = count >= 1e6 ? [1e6, 'M'] : [1e3, 'K']
  if (count < unit) return String(count)
  const quotient = count / unit
  return `${Number.isInteger(quotient) ? quotient : quotient.toFixed(1)}${suffix}`
}

/** A provider matches by its own id or by any of its models, and is shown with all of them. */
export function filterProviders(providers: BuiltinProvider[], query: string): BuiltinProvider[] {
  const needle = foldText(query.trim())
  const hasNeedle = (text: string) => foldText(text).includes(needle)
  return providers.filter(
    ({ id, models }) =>
      hasNeedle(id) || models.some((model) => hasNeedle(model.id) || hasNeedle(model.name)),
  )
}
