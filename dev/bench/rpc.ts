/*
 * Measures how reading agent output scales: processor time for 100,000 against 200,000 deltas, the
 * text held between reads, and the peak memory of a 60 MiB frame sent in pieces. The deltas are
 * read in this process. For the big frame the module forks itself with the READER argument, and
 * that child reads standard input and sends back one number. Both ways run through connect, where
 * a malformed or overlong line throws and ends the measurement.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { fileURLToPath } from 'node:url'
import { LineReader } from '../../main/agent/rpc/line-reader'
import { RpcProtocol } from '../../main/agent/rpc/rpc-protocol'
import { atMost } from './support/figures'
import { peakMemory } from './support/peak-memory'

const PIPE_BYTES = 64 * 1024
const MIB = 1024 * 1024
const FRAME_BYTES = 60 * MIB
const READER = 'read-big-frame'

function connect(onEvent: () => void): LineReader {
  const fail = (line: string) => {
    throw new Error(`Not a frame: ${line.slice(0, 100)}`)
  }
  const protocol = new RpcProtocol({
    input: () => null,
    onReady: () => {},
    onEvent,
    onParseError: fail,
    onOwingChange: () => {},
  })
  return new LineReader({ onLine: (line) => protocol.handleLine(line), onOverlongLine: fail })
}

/** Reads so many deltas, cut as a pipe cuts them; answers processor time and the most text ever held. */
function streamDeltas(count: number): { ms: number; held: number } {
  const delta = (index: number) =>
    `{"type":"message_update","assistantMessageEvent":{"type":"text_delta","delta":"слово ${index} "}}\n`
  const bytes = Buffer.from(Array.from({ length: count }, (_, index) => delta(index)).join(''))
  let events = 0
  let held = 0
  const reader = connect(() => events++)
  const before = process.cpuUsage()
  // The Cyrillic letters take two bytes each, so a cut every 64 KiB can fall inside a character as
  // well as inside a line.
  for (let at = 0; at < bytes.length; at += PIPE_BYTES) {
    reader.push(bytes.subarray(at, at + PIPE_BYTES))
    // Taken after each push, when what remains is an unfinished line. The line for index 199999
    // has 95 characters, which is why the bound of 100 fits.
    held = Math.max(held, reader.bufferedLength)
  }
  const { user, system } = process.cpuUsage(before)
  const ms = (user + system) / 1000
  if (events !== count) throw new Error(`${events} of ${count} deltas arrived`)
  return { ms, held }
}

/** The lines of one frame of 60 MiB in pieces. */
function* bigFrame(): Generator<string> {
  const count = FRAME_BYTES / MIB
  for (let index = 0; index < count; index++) {
    const piece = Buffer.alloc(MIB, 'x')
    if (index === 0) piece.write('{"type":"big","text":"')
    // The first piece opens the object and the last closes it in its final two bytes, so the 60
    // decoded pieces join into valid JSON of exactly FRAME_BYTES.
    if (index === count - 1) piece.write('"}', MIB - 2)
    const data = piece.toString('base64')
    const frame = { type: 'rpc_chunk', chunkId: 'big', index, count, byteLength: FRAME_BYTES, data }
    yield `${JSON.stringify(frame)}\n`
  }
}

/** What reading that frame adds to the peak of a process that does nothing else. */
async function reassemblyPeak(): Promise<number> {
  const child = fork(fileURLToPath(import.meta.url), [READER], {
    stdio: ['pipe', 'inherit', 'inherit', 'ipc'],
  })
  // This promise can only reject. Without it in the races, a child that dies early would leave
  // them waiting forever.
  const ended = once(child, 'exit').then(() => {
    throw new Error('The measurement ended early')
  })
  // Listens before anything is written, as the child may answer before the pipeline has settled.
  const answer = once(child, 'message')
  await Promise.race([pipeline(Readable.from(bigFrame()), child.stdin!), ended])
  const [bytes] = await Promise.race([answer, ended])
  return bytes as number
}

if (process.argv[2] === READER) {
  const before = peakMemory()
  // Disconnects only once the message is out; the open channel would otherwise keep the child
  // alive.
  const reader = connect(() => process.send?.(peakMemory() - before, () => process.disconnect()))
  process.stdin.on('data', (chunk) => reader.push(chunk))
}

export default async function rpc() {
  // A warm-up whose result is dropped, so that compiling does not weigh on the first round.
  streamDeltas(100_000)
  const once = []
  const twice = []
  // In turn, and the best of each, so that other work on the machine weighs on neither.
  for (let round = 0; round < 7; round++) {
    once.push(streamDeltas(100_000))
    twice.push(streamDeltas(200_000))
  }
  const best = (runs: { ms: number }[]) => Math.min(...runs.map(({ ms }) => ms))
  return [
    atMost('time for 200,000 streamed deltas over 100,000', best(twice) / best(once), 3),
    atMost(
      'characters held between two reads of them (longest delta: 100)',
      Math.max(...twice.map(({ held }) => held)),
      100,
    ),
    atMost(
      'peak memory of a 60 MiB frame in pieces, in frames',
      (await reassemblyPeak()) / FRAME_BYTES,
      4,
    ),
  ]
}
