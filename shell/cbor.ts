/**
 * The binary form of the devtools protocol: CBOR, with every map and list in an envelope that
 * gives its length. The browser reads it ten times as fast as JSON, and files need no base64.
 */
const ENVELOPE = [0xd8, 0x18, 0x5a]
export const HEADER_BYTES = 7
const BINARY_TAG = 0xd6
const [UNSIGNED, NEGATIVE, BYTES, TEXT] = [0, 1, 2, 3]
const [LIST_START, MAP_START, END] = [0x9f, 0xbf, 0xff]
const [FALSE, TRUE, NULL, DOUBLE] = [0xf4, 0xf5, 0xf6, 0xfb]

class Writer {
  private buffer = Buffer.allocUnsafe(1024)
  private length = 0

  /** Makes room for so many bytes and answers where they begin. */
  private take(count: number): number {
    const start = this.length
    this.length += count
    if (this.length > this.buffer.length) {
      const larger = Buffer.allocUnsafe(Math.max(this.length + 1024, this.buffer.length * 2))
      this.buffer.copy(larger, 0, 0, start)
      this.buffer = larger
    }
    return start
  }

  private byte(value: number): void {
    const at = this.take(1)
    this.buffer[at] = value
  }

  private head(type: number, count: number): void {
    if (count < 24) {
      this.byte((type << 5) | count)
      return
    }
    this.byte((type << 5) | 26)
    const at = this.take(4)
    this.buffer.writeUInt32BE(count, at)
  }

  private text(value: string): void {
    const isAscii = Buffer.byteLength(value) === value.length
    this.head(isAscii ? TEXT : BYTES, isAscii ? value.length : value.length * 2)
    const at = this.take(isAscii ? value.length : value.length * 2)
    this.buffer.write(value, at, isAscii ? 'latin1' : 'utf16le')
  }

  private number(value: number): void {
    if (Number.isInteger(value) && Math.abs(value) < 2 ** 31) {
      this.head(value < 0 ? NEGATIVE : UNSIGNED, value < 0 ? -1 - value : value)
      return
    }
    this.byte(DOUBLE)
    const at = this.take(8)
    this.buffer.writeDoubleBE(value, at)
  }

  private enclosed(first: number, writeMembers: () => void): void {
    const start = this.take(HEADER_BYTES)
    this.buffer.set(ENVELOPE, start)
    this.byte(first)
    writeMembers()
    this.byte(END)
    this.buffer.writeUInt32BE(this.length - start - HEADER_BYTES, start + ENVELOPE.length)
  }

  value(value: unknown): void {
    if (typeof value === 'string') this.text(value)
    else if (typeof value === 'number') this.number(value)
    else if (typeof value === 'boolean') this.byte(value ? TRUE : FALSE)
    else if (value === null || value === undefined) this.byte(NULL)
    else if (value instanceof Uint8Array) {
      this.byte(BINARY_TAG)
      this.head(BYTES, value.length)
      const at = this.take(value.length)
      this.buffer.set(value, at)
    } else if (Array.isArray(value)) {
      this.enclosed(LIST_START, () => {
        for (const member of value) this.value(member)
      })
    } else {
      this.enclosed(MAP_START, () => {
        for (const [key, member] of Object.entries(value)) {
          if (member === undefined) continue
          this.text(key)
          this.value(member)
        }
      })
    }
  }

  finish(): Buffer {
    return this.buffer.subarray(0, this.length)
  }
}

export function encode(message: object): Buffer {
  const writer = new Writer()
  writer.value(message)
  return writer.finish()
}

/** The length of the message that begins here, once its header has arrived. */
export const messageLength = (bytes: Buffer): number | undefined =>
  bytes.length < HEADER_BYTES ? undefined : HEADER_BYTES + bytes.readUInt32BE(ENVELOPE.length)

export function decode(bytes: Buffer): unknown {
  let at = 0

  function count(size: number): number {
    if (size < 24) return size
    const width = 2 ** (size - 24)
    const start = at
    at += width
    return width === 8 ? Number(bytes.readBigUInt64BE(start)) : bytes.readUIntBE(start, width)
  }
  function take(length: number): Buffer {
    at += length
    return bytes.subarray(at - length, at)
  }
  function list(): unknown[] {
    const members = []
    while (bytes[at] !== END) members.push(value())
    at += 1
    return members
  }
  function map(): Record<string, unknown> {
    const members: Record<string, unknown> = {}
    while (bytes[at] !== END) {
      const key = String(value())
      members[key] = value()
    }
    at += 1
    return members
  }
  function value(): unknown {
    const first = bytes[at++]!
    if (first === ENVELOPE[0]) {
      at += HEADER_BYTES - 1
      return value()
    }
    if (first === LIST_START) return list()
    if (first === MAP_START) return map()
    if (first === TRUE || first === FALSE) return first === TRUE
    if (first === NULL) return null
    if (first === DOUBLE) return take(8).readDoubleBE()
    // Where we would read bytes, the protocol's types speak of base64.
    if (first === BINARY_TAG) return take(count(bytes[at++]! & 31)).toString('base64')
    const length = count(first & 31)
    switch (first >> 5) {
      case UNSIGNED:
        return length
      case NEGATIVE:
        return -1 - length
      case BYTES:
        return take(length).toString('utf16le')
      case TEXT:
        return take(length).toString('utf8')
      default:
        throw new Error(`Unknown CBOR at byte ${at}: ${first}`)
    }
  }
  return value()
}
