import { messageOf } from '../values'

export type ErrorCode = 'AGENT_NOT_RUNNING'

/**
 * A failure that the page acts on, whatever language its message is in. Only name and message of an
 * error cross the bridge, so the code stands in the name.
 */
export class CodedError extends Error {
  constructor(code: ErrorCode, message: string) {
    super(message)
    this.name = `Error [${code}]`
  }
}

const BRIDGE_PREFIX = /^Error invoking remote method '[^']+': (?:Error(?: \[([A-Z_]+)\])?: )?/

/** A failed request as the main process told it, without the bridge's own words. */
export function readBridgeError(error: unknown): { message: string; code?: ErrorCode } {
  const told = messageOf(error)
  const [prefix = '', code] = BRIDGE_PREFIX.exec(told) ?? []
  return { message: told.slice(prefix.length), code: code as ErrorCode | undefined }
}
