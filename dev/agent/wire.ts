import { randomUUID } from 'node:crypto'

export type Frame = { type: string; [field: string]: unknown }

/** The line that carries a frame; above the limit, the lines of its pieces. */
export function frameLines(frame: Frame, maxBytes = Number.POSITIVE_INFINITY): string {
  const text = JSON.stringify(frame)
  const bytes = Buffer.from(text)
  if (bytes.length <= maxBytes) return `${text}\n`
  const count = Math.ceil(bytes.length / maxBytes)
  const chunkId = randomUUID()
  let lines = ''
  for (let index = 0; index < count; index++) {
    const data = bytes.subarray(index * maxBytes, (index + 1) * maxBytes).toString('base64')
    const piece = { type: 'rpc_chunk', chunkId, index, count, byteLength: bytes.length, data }
    lines += `${JSON.stringify(piece)}\n`
  }
  return lines
}

/** Calls back for every JSON object that comes in on a line of its own. */
export function readFrames(
  input: NodeJS.ReadableStream,
  onFrame: (frame: Frame) => void,
  onEnd: () => void,
): void {
  let rest = ''
  input.setEncoding('utf8')
  input.on('data', (text: string) => {
    const lines = (rest + text).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) {
      const frame = parseFrame(line)
      if (frame) onFrame(frame)
    }
  })
  input.on('end', onEnd)
}

function parseFrame(line: string): Frame | null {
  try {
    const value = JSON.parse(line.trim())
    return typeof value?.type === 'string' ? value : null
  } catch {
    return null
  }
}

/** Ends the process once everything written has left it. */
export function exitWhenWritten(code: number): void {
  process.stdout.write('', () => process.stderr.write('', () => process.exit(code)))
}
