/*
 * Starts the program and picks what it does by its arguments: print a fact, answer one prompt,
 * serve commands, or manage packages. Serving and answering once both build an agent around a
 * function that sends frames, and both can be steered by a script. In serving, frames from the
 * standard input reach the agent until the input ends or a signal comes; then it is closed before
 * the process exits.
 */
import { basename } from 'node:path'
import { Agent } from './agent'
import { readArguments } from './arguments'
import { startBackground } from './background'
import { messageText } from './messages'
import { availableModels } from './models'
import { managePackages } from './packages'
import { reply } from './reply'
import { loadScript, log, ScriptedAgent, scriptedRun } from './script'
import type { Engine } from './session-folder'
import { ABOUT } from './slash-commands'
import { standInName, voiceOf } from './stand-ins'
import { interruptSubagents } from './subagents/delegate'
import { Toolbox } from './toolbox'
import { exitWhenWritten, type Frame, frameLines, readFrames } from './wire'

const VERSION = '0.1.0'
const MAX_FRAME_BYTES = 1024 * 1024
const MAX_REASSEMBLED_BYTES = 64 * 1024 * 1024

/**
 * The name under which the program was started decides: `/bin/qor` gives `qor`, and every name
 * that does not begin so gives `vell`.
 */
const engine: Engine = basename(process.argv[1] ?? '').startsWith('qor') ? 'qor' : 'vell'
// What a stand-in was asked has no place among Vell's sessions.
const args = readArguments(standInName ? ['--print', '--no-session'] : process.argv.slice(2))

async function newAgent(send: (frame: Frame) => void): Promise<Agent> {
  return new Agent(engine, args, await Toolbox.load(args, engine), send, reply)
}

/** Takes commands from the standard input until it ends. */
async function serve(): Promise<void> {
  const script = loadScript()
  // There is no limit until the other side agrees on protocol version 2. `send` reads the variable
  // anew for each frame, so the change holds from the next one on, the reply to the negotiation
  // included.
  let maxFrameBytes = Number.POSITIVE_INFINITY
  const send = (frame: Frame) => process.stdout.write(frameLines(frame, maxFrameBytes))
  const agent = await newAgent(send)
  const scripted = new ScriptedAgent(script ?? {}, agent)
  if (script?.subagents) interruptSubagents(scriptedRun(script.subagents))
  log('start', { args: process.argv.slice(2), cwd: process.cwd(), engine, env: process.env })

  // Can be called before the background work exists. Once that has started, the variable is
  // replaced by a function that ends both, and the signal handler picks it up because it reads the
  // variable only when it runs.
  let close = () => agent.close()
  process.on('SIGTERM', () => {
    log('signal', { signal: 'SIGTERM' })
    // 143 is 128 plus 15, the number of SIGTERM. As a listener takes away Node's own exit on this
    // signal, a stubborn script keeps the process alive.
    if (!script?.stubborn) void close().then(() => exitWhenWritten(143))
  })
  const handle = (frame: Frame) => {
    log('command', { command: frame })
    if (frame.type === 'extension_ui_response') agent.dialogs.receive(frame)
    else if (frame.type === 'negotiate_protocol') {
      if (frame.protocolVersion === 2) maxFrameBytes = MAX_FRAME_BYTES
      send({ type: 'response', id: frame.id, success: true })
    } else void scripted.handle(frame)
  }
  await scripted.start()
  // The one engine says that it is ready, the other waits to be asked.
  if (engine === 'qor') {
    send({
      type: 'ready',
      supportedProtocolVersions: [1, 2],
      maxFrameBytes: MAX_FRAME_BYTES,
      maxReassembledFrameBytes: MAX_REASSEMBLED_BYTES,
    })
  }
  close = startBackground(agent)
  // Reading begins last, so no command is handled before the script has started and the ready
  // frame is sent.
  readFrames(process.stdin, handle, () => {
    // The idle timer keeps Node from exiting by itself now that the input is at its end.
    if (script?.stubborn) setInterval(() => {}, 60_000)
    else void close().then(() => exitWhenWritten(0))
  })
}

/** Answers one prompt, as text or as the events that led to it. */
async function answerOnce(): Promise<void> {
  const { print: own, standIns, lingers } = loadScript() ?? {}
  const print = standInName ? standIns?.[standInName] : own
  const voice = standInName && voiceOf(standInName, process.argv.slice(2))
  const json = voice || args.mode === 'json'
  // A voice may turn a frame into nothing, and then no line is written. In text mode frames are
  // dropped altogether, and the answer is printed at the end.
  const send = (frame: Frame) => {
    const line = voice ? voice(frame) : frame
    if (json && line) process.stdout.write(frameLines(line))
  }
  const agent = await newAgent(send)
  let text = args.words.join(' ')
  // A terminal is not read, as the loop would wait until the user ended the input by hand.
  if (!process.stdin.isTTY) for await (const chunk of process.stdin) text += chunk
  log('print', { args: process.argv.slice(2), cwd: process.cwd(), text, standIn: standInName })
  await agent.start({ text }, print && scriptedRun(print))
  if (lingers) setInterval(() => {}, 60_000)
  // The events have told it, and the program itself did not fail.
  if (json && !standInName) return
  const answer = agent.lastAnswer()
  if (answer?.stopReason === 'error') throw new Error(answer.errorMessage)
  if (!json && answer) process.stdout.write(`${messageText(answer)}\n`)
}

function listModels(): string {
  const rows = [
    ['provider', 'model'],
    ...availableModels(engine).map(({ provider, id }) => [provider, id]),
  ]
  return rows.map((cells) => cells.join('  ')).join('\n')
}

async function main(): Promise<void> {
  // Whoever listened may be gone; the work is brought to its end all the same.
  process.stdout.on('error', () => {})
  // The first match wins: `--version` goes before all else, and `--print` before `--mode rpc`.
  // Bare words count as a prompt only with `--print`; otherwise they are a package command.
  if (args.version) console.log(`${VERSION} (practice agent)`)
  else if (args.listModels) console.log(listModels())
  else if (args.print) await answerOnce()
  else if (args.mode === 'rpc') await serve()
  else if (args.words.length > 0) managePackages(engine, args.words)
  else console.log(ABOUT)
}

main().catch((error) => {
  console.error(error instanceof Error ? error.message : error)
  exitWhenWritten(1)
})
