import { isRecord } from '../../../shared/values'

const OFF = 'off'
const DEFAULT_LEVELS = [OFF, 'minimal', 'low', 'medium', 'high', 'xhigh', 'max']
/** Shown while the session reports none. */
export const FALLBACK_THINKING_LEVEL = 'medium'

/** What a model offers, in its own words. */
export function thinkingLevels(model: object | null | undefined): string[] {
  const thinking = isRecord(model) ? model.thinking : undefined
  const efforts = isRecord(thinking) ? thinking.efforts : undefined
  const named = Array.isArray(efforts)
    ? efforts.filter((effort): effort is string => typeof effort === 'string' && effort !== '')
    : []
  if (named.length === 0) return DEFAULT_LEVELS
  return [OFF, ...named.filter((effort) => effort !== OFF)]
}

/** The level so many places on; the ends hold. */
export function stepThinkingLevel(levels: string[], current: string, step: number): string {
  const place = levels.indexOf(current) + step
  return levels[Math.max(0, Math.min(place, levels.length - 1))] ?? current
}
