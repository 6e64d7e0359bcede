/** Keeps answers for a while, pending ones too: who asks meanwhile shares them. */
export class ExpiringLookupCache<Value> {
  private readonly entries = new Map<string, { value: Promise<Value>; expiresAt: number }>()

  constructor(
    private readonly ttlMs: number,
    private readonly now: () => number = () => performance.now(),
  ) {}

  /** `load` must not fail. */
  get(key: string, load: () => Promise<Value>): Promise<Value> {
    const known = this.entries.get(key)
    if (known && known.expiresAt > this.now()) return known.value
    const value = load()
    this.entries.set(key, { value, expiresAt: this.now() + this.ttlMs })
    return value
  }

  set(key: string, value: Value): void {
    this.entries.set(key, { value: Promise.resolve(value), expiresAt: this.now() + this.ttlMs })
  }

  delete(key: string): void {
    this.entries.delete(key)
  }
}
