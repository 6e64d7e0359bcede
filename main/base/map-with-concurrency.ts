/** Maps with at most `limit` calls under way. The first failure fails the whole; the other workers go on. */
export async function mapWithConcurrency<Item, Result>(
  items: readonly Item[],
  limit: number,
  mapper: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results = new Array<Result>(items.length)
  let next = 0
  const work = async () => {
    while (next < items.length) {
      const index = next++
      results[index] = await mapper(items[index]!, index)
    }
  }
  const workers = Math.min(items.length, Math.max(1, Math.floor(limit)))
  await Promise.all(Array.from({ length: workers }, work))
  return results
}
