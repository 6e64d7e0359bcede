const JOIN_MS = 5
const JOIN_LENGTH = 100_000
/** Beyond it the page falls behind: what it can't take in time it would drop. */
const PAUSE_ABOVE = 1_000_000
const RESUME_BELOW = 200_000

interface Source {
  pause(): void
  resume(): void
}

/**
 * Hands output on in larger pieces, and holds the program up while the reader is behind. Lengths are
 * in characters, which is how both sides see the text.
 */
export class OutputFlow {
  private waiting: string[] = []
  private waitingLength = 0
  private timer: NodeJS.Timeout | undefined
  private outstanding = 0
  private isPaused = false

  constructor(
    private readonly source: Source,
    private readonly send: (data: string) => void,
  ) {}

  push(data: string): void {
    this.waiting.push(data)
    this.waitingLength += data.length
    if (this.waitingLength >= JOIN_LENGTH) this.flush()
    else this.timer ??= setTimeout(() => this.flush(), JOIN_MS)
  }

  flush(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    if (this.waitingLength === 0) return
    const data = this.waiting.join('')
    this.waiting = []
    this.waitingLength = 0
    this.outstanding += data.length
    if (!this.isPaused && this.outstanding > PAUSE_ABOVE) {
      this.isPaused = true
      this.source.pause()
    }
    this.send(data)
  }

  acknowledge(length: number): void {
    // The rest may be of an earlier reader.
    this.outstanding = Math.max(0, this.outstanding - length)
    if (!this.isPaused || this.outstanding >= RESUME_BELOW) return
    this.isPaused = false
    this.source.resume()
  }

  /** For a new reader, who knows nothing of what the last one was sent. */
  reset(): void {
    this.acknowledge(this.outstanding)
  }

  /** Drops what has not been sent. */
  close(): void {
    clearTimeout(this.timer)
    this.waiting = []
    this.waitingLength = 0
  }
}
