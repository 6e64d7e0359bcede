const cache = new WeakMap<object, Map<unknown, { inputs: unknown[]; value: unknown }>>()

/**
 * What `purpose` makes of a source object, the same object as last time while `inputs` are the same,
 * so that the rows of unchanged messages need no new drawing.
 */
export function derived<Value>(
  purpose: unknown,
  source: object,
  inputs: unknown[],
  make: () => Value,
): Value {
  const made = cache.get(source) ?? new Map()
  cache.set(source, made)
  const known = made.get(purpose)
  if (known && sameItems(known.inputs, inputs)) return known.value
  const value = make()
  made.set(purpose, { inputs, value })
  return value
}

function sameItems(a: unknown[], b: unknown[]): boolean {
  return a.length === b.length && a.every((item, index) => Object.is(item, b[index]))
}
