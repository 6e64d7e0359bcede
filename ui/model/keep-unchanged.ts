import { isSameData } from '../../shared/values'

/**
 * A list that was fetched anew, with the old objects in place of the items that have not changed.
 * Where nothing has, it is the old list itself.
 */
export function keepUnchanged<Item>(
  before: Item[],
  fetched: Item[],
  keyOf: (item: Item, index: number) => unknown,
): Item[] {
  const known = new Map(before.map((item, index) => [keyOf(item, index), item]))
  const items = fetched.map((item, index) => {
    const old = known.get(keyOf(item, index))
    return old !== undefined && isSameData(old, item) ? old : item
  })
  const isSame = items.length === before.length && items.every((item, at) => item === before[at])
  return isSame ? before : items
}
