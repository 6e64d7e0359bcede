import { readFile } from 'node:fs/promises'
import { parseJson } from '../../shared/values'
import { appLog } from './app-log'
import { setAsideSync, writeStoreFile } from './store-file'

const RETRY_MS = 30_000

/** A small file that one service keeps in memory and writes whole. */
export class JsonFile {
  private isDamaged = false
  /** It was in order once, or missing: out of reach for now is not damaged. */
  private isKnown = false
  private writes = 0

  constructor(
    private readonly path: string,
    /** What a failed write is reported as. */
    private readonly failure: string,
  ) {}

  /**
   * Undefined without a file of the right kind. A wrong one is set aside before the next write,
   * and so is one whose entries will not all be written again.
   */
  async read<T>(
    isRight: (value: unknown) => value is T,
    isWhole: (value: T) => boolean = () => true,
  ): Promise<T | undefined> {
    try {
      const value = parseJson(await readFile(this.path, 'utf8'))
      this.isDamaged = !isRight(value) || !isWhole(value)
      this.isKnown = true
      if (isRight(value)) return value
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      this.isKnown ||= code === 'ENOENT'
      this.isDamaged = !code || !this.isKnown
    }
    return undefined
  }

  /** False when it failed; it is then tried again until it, or a later write, succeeds. */
  async write(value: unknown, indent?: number): Promise<boolean> {
    this.writes++
    const place = this.writes
    const retry = () => {
      if (place === this.writes) void this.write(value, indent)
    }
    return this.replace(value, indent).then(
      () => true,
      () => {
        setTimeout(retry, RETRY_MS).unref()
        return false
      },
    )
  }

  /** For callers who must know why it failed. */
  async replace(value: unknown, indent?: number): Promise<void> {
    try {
      if (this.isDamaged) setAsideSync(this.path)
      this.isDamaged = false
      await writeStoreFile(this.path, JSON.stringify(value, null, indent))
      this.isKnown = true
    } catch (error) {
      console.error(`${this.failure}:`, error)
      appLog.error('store', this.failure, error)
      throw error
    }
  }
}
