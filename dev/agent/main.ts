import { basename } from 'node:path'
import { Agent } from './agent'
import { readArguments } from './arguments'
import { reply } from './reply'
import { loadScript, log, ScriptedAgent } from './script'
import type { Engine } from './session-folder'
import { exitWhenWritten, type Frame, frameLines, readFrames } from './wire'

const VERSION = '0.1.0'
const MAX_FRAME_BYTES = 1024 * 1024
const MAX_REASSEMBLED_BYTES = 64 * 1024 * 1024

const engine: Engine = basename(process.argv[1] ?? '').startsWith('qor') ? 'qor' : 'vell'
const args = readArguments(process.argv.slice(2))

function speakRpc(): void {
  const script = loadScript()
  let maxFrameBytes = Number.POSITIVE_INFINITY
  const send = (frame: Frame) => process.stdout.write(frameLines(frame, maxFrameBytes))
  const agent = new Agent(engine, args, send, reply, async () => {
    throw new Error('No such tool')
  })
  const scripted = new ScriptedAgent(script ?? {}, agent)
  log('start', { args: process.argv.slice(2), cwd: process.cwd(), engine, env: process.env })

  process.on('SIGTERM', () => {
    log('signal', { signal: 'SIGTERM' })
    if (!script?.stubborn) process.exit(143)
  })
  const handle = (frame: Frame) => {
    log('command', { command: frame })
    if (frame.type === 'negotiate_protocol') {
      if (frame.protocolVersion === 2) maxFrameBytes = MAX_FRAME_BYTES
      send({ type: 'response', id: frame.id, success: true })
    } else void scripted.handle(frame)
  }
  void scripted.start().then(() => {
    // The one engine says that it is ready, the other waits to be asked.
    if (engine === 'qor') {
      send({
        type: 'ready',
        supportedProtocolVersions: [1, 2],
        maxFrameBytes: MAX_FRAME_BYTES,
        maxReassembledFrameBytes: MAX_REASSEMBLED_BYTES,
      })
    }
    readFrames(process.stdin, handle, () => {
      if (script?.stubborn) setInterval(() => {}, 60_000)
      else void agent.stop().then(() => exitWhenWritten(0))
    })
  })
}

if (args.version) process.stdout.write(`${VERSION}\n`)
else speakRpc()
