import { readIfThere } from './exists'
import { setAsideSync, writeStoreFile } from './store-file'

export interface Parsed<Content> {
  content: Content
  /** False when entries were passed over, which the next write would lose. */
  isWhole: boolean
}

/** A store's file with the last good one beside it, for lists that the user can't make again. */
export class BackedUpFile<Content> {
  private text = ''
  private waiting: Promise<void> | undefined
  private last: Promise<void> = Promise.resolve()

  constructor(
    private readonly path: string,
    /** Undefined for a text that is no such file. */
    private readonly parse: (text: string) => Parsed<Content> | undefined,
  ) {}

  async read(): Promise<Content | undefined> {
    return (await this.readOne(this.path)) ?? (await this.readOne(this.backupPath))
  }

  /** Writes follow each other; those that wait at the same time are one, with the latest text. */
  write(text: string): Promise<void> {
    this.text = text
    if (!this.waiting) {
      this.waiting = this.last
        .catch(() => {})
        .then(() => {
          this.waiting = undefined
          return this.replace(this.text)
        })
      this.last = this.waiting
    }
    return this.waiting
  }

  /** Waits for the writes under way. */
  async settled(): Promise<void> {
    await this.last.catch(() => {})
  }

  private async replace(text: string): Promise<void> {
    const current = await readIfThere(this.path)
    // A damaged file must not take the place of the good copy.
    if (current !== null) {
      if (!this.parse(current)?.isWhole) setAsideSync(this.path)
      else await writeStoreFile(this.backupPath, current)
    }
    await writeStoreFile(this.path, text)
  }

  private get backupPath(): string {
    return `${this.path}.bak`
  }

  private async readOne(path: string): Promise<Content | undefined> {
    const text = await readIfThere(path).catch(() => null)
    return text === null ? undefined : this.parse(text)?.content
  }
}
