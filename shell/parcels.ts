import { type Delivery, type LongText, type Packed, TEXT, type ToPage } from './messages'

const MAX_ARGUMENT_LENGTH = 32 * 1024
const LONG_TEXT = 128 * 1024
/** Small enough that the page can answer a key between two of them. */
const PARCEL_LENGTH = 512 * 1024

/**
 * What is too heavy to be handed to the page, until the page fetches it: the browser compiles an
 * argument as a script, which takes it seconds for a few megabytes.
 */
export class Parcels {
  private readonly waiting = new Map<number, string>()
  private lastId = 0
  private lastLongText = ''

  pack(messages: ToPage[]): Delivery {
    const texts: LongText[] = []
    // Within the JSON a long text would have to be read as a whole, while no key is answered.
    const json = JSON.stringify(messages, (_, value) =>
      typeof value === 'string' && value.length > LONG_TEXT
        ? { [TEXT]: texts.push(this.packLongText(value)) - 1 }
        : value,
    )
    return { json: this.packText(json), texts }
  }

  take(id: number): string | undefined {
    const text = this.waiting.get(id)
    this.waiting.delete(id)
    return text
  }

  clear(): void {
    this.waiting.clear()
    this.lastLongText = ''
  }

  /** An agent tells an output again as it grows, and the whole of it in several events. */
  private packLongText(text: string): LongText {
    const { length } = this.lastLongText
    const continues = length > 0 && text.slice(0, length) === this.lastLongText
    this.lastLongText = text
    return { continues, rest: this.packText(continues ? text.slice(length) : text) }
  }

  private packText(text: string): Packed {
    if (text.length <= MAX_ARGUMENT_LENGTH) return text
    const ids: number[] = []
    for (let from = 0; from < text.length; from += PARCEL_LENGTH) {
      this.lastId += 1
      ids.push(this.lastId)
      this.waiting.set(this.lastId, text.slice(from, from + PARCEL_LENGTH))
    }
    return ids
  }
}
