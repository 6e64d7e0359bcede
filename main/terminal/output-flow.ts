const JOIN_MS = 5
/** What runs on by itself is drawn no more often than an eye needs: each drawing costs as much. */
const DISTANCE_MS = 50
/** Output that comes this soon after a key press is taken for its answer, and hardly waits. */
const ANSWER_MS = 300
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
  private sentAt = Number.NEGATIVE_INFINITY
  private typedAt = Number.NEGATIVE_INFINITY

  constructor(
    private readonly source: Source,
    private readonly send: (data: string) => void,
  ) {}

  push(data: string): void {
    this.waiting.push(data)
    this.waitingLength += data.length
    if (this.waitingLength >= JOIN_LENGTH) this.flush()
    else this.timer ??= setTimeout(() => this.flush(), this.delay())
  }

  private delay(): number {
    const now = performance.now()
    const isAnswer = now - this.typedAt < ANSWER_MS
    return isAnswer ? JOIN_MS : Math.max(JOIN_MS, this.sentAt + DISTANCE_MS - now)
  }

  /** Somebody types, and waits to see it. */
  hurry(): void {
    this.typedAt = performance.now()
    this.flush()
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
    this.sentAt = performance.now()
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

  /** Drops what has not been sent. A program that is held up could not end. */
  close(): void {
    clearTimeout(this.timer)
    this.waiting = []
    this.waitingLength = 0
    this.source.resume()
  }
}
