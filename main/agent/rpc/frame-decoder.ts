import { isUtf8 } from 'node:buffer'
import { isRecord } from '../../../shared/values'
import { parseShallow } from '../../base/parse-shallow'

const RPC_DEFAULT_MAX_REASSEMBLED_BYTES = 64 * 1024 * 1024
const RPC_DEFAULT_MAX_CHUNK_PAYLOAD_BYTES = 1024 * 1024
const RPC_MIN_CHUNK_COUNT = 2
const RPC_MAX_CHUNK_ID_LENGTH = 128

type JsonObject = Record<string, unknown>

export function isRpcChunkFrame(value: unknown): value is JsonObject {
  return isRecord(value) && value.type === 'rpc_chunk'
}

interface ChunkMetadata {
  chunkId: string
  index: number
  count: number
  byteLength: number
  data: string
}

interface Sequence {
  chunkId: string
  count: number
  nextIndex: number
  /** As long as the whole frame; filled up to `receivedBytes`. */
  bytes: Buffer
  receivedBytes: number
}

const isInteger = (value: unknown): value is number => Number.isSafeInteger(value)

/**
 * How many bytes a text in canonical base64 holds; null for any other text. The platform's
 * decoder is lenient, and encoding the bytes again would cost as much memory as the text.
 */
function base64Length(text: string): number | null {
  const end = text.search(/[^A-Za-z0-9+/]/)
  const padding = end === -1 ? '' : text.slice(end, end + 3)
  const isCanonical =
    text.length % 4 === 0 &&
    (padding === '' ||
      (padding === '=' && end === text.length - 1 && /[AEIMQUYcgkosw048]/.test(text[end - 1]!)) ||
      (padding === '==' && end === text.length - 2 && /[AQgw]/.test(text[end - 1]!)))
  return isCanonical ? (text.length / 4) * 3 - padding.length : null
}

/** Puts frames together again that an agent sent in pieces. Every violation throws. */
export class RpcFrameDecoder {
  private pending: Sequence | null = null
  private maxReassembledBytes = RPC_DEFAULT_MAX_REASSEMBLED_BYTES
  private maxChunkPayloadBytes = RPC_DEFAULT_MAX_CHUNK_PAYLOAD_BYTES

  hasPending(): boolean {
    return this.pending !== null
  }

  reset(): void {
    this.pending = null
  }

  configureLimits({ maxFrameBytes, maxReassembledFrameBytes }: JsonObject): void {
    if (isInteger(maxFrameBytes) && maxFrameBytes > 0) this.maxChunkPayloadBytes = maxFrameBytes
    if (isInteger(maxReassembledFrameBytes) && maxReassembledFrameBytes > 0) {
      this.maxReassembledBytes = maxReassembledFrameBytes
    }
  }

  /** The whole frame after its last piece, nothing before. */
  push(frame: JsonObject): JsonObject | undefined {
    const piece = this.checkMetadata(frame)
    const size = base64Length(piece.data)
    if (size === null || size > this.maxChunkPayloadBytes) throw new Error('invalid chunk data')

    const sequence = this.pending ?? this.open(piece)
    if (
      piece.chunkId !== sequence.chunkId ||
      piece.count !== sequence.count ||
      piece.byteLength !== sequence.bytes.length ||
      piece.index !== sequence.nextIndex
    ) {
      throw new Error('chunk does not match the open sequence')
    }

    const start = sequence.receivedBytes
    const end = start + size
    if (end > sequence.bytes.length) throw new Error('more bytes than declared')
    sequence.bytes.write(piece.data, start, 'base64')
    sequence.receivedBytes = end
    sequence.nextIndex++
    if (sequence.nextIndex < sequence.count) return undefined

    const value: unknown = parseShallow(this.close(sequence))
    if (!isRecord(value)) throw new Error('reassembled frame is not an object')
    return value
  }

  private checkMetadata(frame: JsonObject): ChunkMetadata {
    const { chunkId, index, count, byteLength, data } = frame
    const maxCount = Math.ceil(this.maxReassembledBytes / this.maxChunkPayloadBytes)
    if (
      typeof chunkId !== 'string' ||
      chunkId.length < 1 ||
      chunkId.length > RPC_MAX_CHUNK_ID_LENGTH ||
      !isInteger(index) ||
      !isInteger(count) ||
      !isInteger(byteLength) ||
      count < RPC_MIN_CHUNK_COUNT ||
      count > maxCount ||
      index < 0 ||
      index >= count ||
      byteLength < 1 ||
      byteLength > this.maxReassembledBytes ||
      typeof data !== 'string' ||
      data === ''
    ) {
      throw new Error('invalid chunk metadata')
    }
    return { chunkId, index, count, byteLength, data }
  }

  private open({ chunkId, index, count, byteLength }: ChunkMetadata): Sequence {
    if (index !== 0) throw new Error('chunk sequence does not start at index 0')
    const bytes = Buffer.allocUnsafe(byteLength)
    this.pending = { chunkId, count, nextIndex: 0, bytes, receivedBytes: 0 }
    return this.pending
  }

  private close({ bytes, receivedBytes }: Sequence): string {
    this.pending = null
    if (receivedBytes !== bytes.length) throw new Error('fewer bytes than declared')
    if (!isUtf8(bytes)) throw new Error('reassembled frame is not UTF-8')
    return bytes.toString('utf8')
  }
}
