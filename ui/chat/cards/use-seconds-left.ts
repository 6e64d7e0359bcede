import { useNow } from '../../controls/ticks'

const TICK_MS = 500

/** Whole seconds until a time; 0 without one. */
export function useSecondsLeft(deadline: number | null | undefined): number {
  const now = useNow(deadline ? TICK_MS : null)
  return deadline ? Math.max(0, Math.ceil((deadline - now) / 1000)) : 0
}
