import { StringDecoder } from 'node:string_decoder'

/** A line longer than any frame an agent may send, even one it never splits. */
const MAX_LINE_LENGTH = 128 * 1024 * 1024

interface LineListeners {
  onLine(line: string): void
  /** A line beyond the limit is dropped; this gets how it began. */
  onOverlongLine(start: string): void
}

/** Splits a byte stream into lines, whatever the chunks cut apart. */
export class LineReader {
  private readonly decoder = new StringDecoder('utf8')
  private tail = ''
  private skipping = false
  private closed = false

  constructor(
    private readonly listeners: LineListeners,
    private readonly maxLength = MAX_LINE_LENGTH,
  ) {}

  push(chunk: Buffer): void {
    this.read(this.decoder.write(chunk))
  }

  /** The stream ended: what is left is the last line. */
  end(): void {
    this.read(this.decoder.end())
    this.finishLine('')
  }

  /** Nothing more comes out, not even the rest of the chunk being read. */
  close(): void {
    this.closed = true
    this.tail = ''
  }

  /** How much text waits for the end of its line. */
  get bufferedLength(): number {
    return this.tail.length
  }

  // Scans only the new text for line ends, so that long lines stay linear in cost.
  private read(text: string): void {
    let start = 0
    let end = text.indexOf('\n')
    while (end !== -1 && !this.closed) {
      this.finishLine(text.slice(start, end))
      start = end + 1
      end = text.indexOf('\n', start)
    }
    if (this.closed || this.skipping) return
    this.tail += text.slice(start)
    if (this.tail.length > this.maxLength) {
      const beginning = this.tail.slice(0, 200)
      this.tail = ''
      this.skipping = true
      this.listeners.onOverlongLine(beginning)
    }
  }

  private finishLine(rest: string): void {
    const line = this.tail + rest
    this.tail = ''
    if (this.skipping) {
      this.skipping = false
      return
    }
    const content = line.endsWith('\r') ? line.slice(0, -1) : line
    if (content && !this.closed) this.listeners.onLine(content)
  }
}
