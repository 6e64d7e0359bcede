import type { EventEmitter } from 'node:events'

/** Emits an event that listeners can prevent; true when none did. */
export function allows(
  emitter: EventEmitter,
  name: string,
  details: object = {},
  ...args: unknown[]
): boolean {
  let prevented = false
  const event = {
    ...details,
    get defaultPrevented() {
      return prevented
    },
    preventDefault() {
      prevented = true
    },
  }
  emitter.emit(name, event, ...args)
  return !prevented
}
