import { isRecord } from '../../../shared/values'

/** Providers name the reason in one of these, mostly inside another. */
const REASON_KEYS = ['message', 'error', 'detail', 'details']

/** What a provider's answer in JSON, somewhere in a failure's text, says to people. */
export function reasonIn(failure: string): string | undefined {
  const [start, end] = [failure.indexOf('{'), failure.lastIndexOf('}')]
  if (start < 0 || end < start) return undefined
  try {
    return reasonOf(JSON.parse(failure.slice(start, end + 1)))
  } catch {
    return undefined
  }
}

function reasonOf(value: unknown): string | undefined {
  if (typeof value === 'string') return value.trim() ? (reasonIn(value) ?? value) : undefined
  if (!isRecord(value)) return undefined
  for (const key of REASON_KEYS) {
    const reason = reasonOf(value[key])
    if (reason) return reason
  }
  return undefined
}
