let made = 0

/** For every message, timeline entry and queued prompt that the page itself makes. */
export function generateId(): string {
  return `msg-${Date.now()}-${++made}`
}
