export const isString = (value: unknown): value is string => typeof value === 'string'

export const isOptionalString = (value: unknown): value is string | undefined =>
  value === undefined || isString(value)

export const isOptionalBoolean = (value: unknown): value is boolean | undefined =>
  value === undefined || typeof value === 'boolean'

export const isStringArray = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(isString)

export const isOptionalStringArray = (value: unknown): value is string[] | undefined =>
  value === undefined || isStringArray(value)

export function parseStringArray(value: unknown, label: string): string[] {
  if (!Array.isArray(value)) throw new Error(`${label} must be an array`)
  return value.map(String)
}

/** Ends a request whose argument has the wrong shape, with the text that its caller knows. */
export function check(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message)
}
