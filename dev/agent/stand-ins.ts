import { basename } from 'node:path'
import { isRecord } from '../../shared/values'
import type { Frame } from './wire'

interface StandIn {
  /** The one command line that it accepts. */
  args: string
  /** The line in which it tells an event, if it tells it at all. */
  lineFor(update: Record<string, unknown>): Frame | undefined
  /** What it ends with. */
  lastLine?(answer: string): Frame
}

/** The other two members of a council, as far as the application listens to them. */
const STAND_INS = {
  claude: {
    args: '-p --permission-mode plan --output-format stream-json --include-partial-messages --verbose',
    lineFor({ type, delta }) {
      if (type !== 'text_delta' && type !== 'thinking_delta') return
      const piece = type === 'text_delta' ? { text: delta } : { thinking: delta }
      return { type: 'stream_event', event: { type: 'content_block_delta', delta: piece } }
    },
    lastLine: (result) => ({ type: 'result', result }),
  },
  codex: {
    args: 'exec --json --sandbox read-only',
    lineFor({ type, content: text }) {
      if (type !== 'text_end' && type !== 'thinking_end') return
      const item = { type: type === 'text_end' ? 'agent_message' : 'reasoning', text }
      return { type: 'item.completed', item }
    },
  },
} satisfies Record<string, StandIn>

export type StandInName = keyof typeof STAND_INS

export const STAND_IN_NAMES = Object.keys(STAND_INS) as StandInName[]

/** Whose place this process takes, by the name of the file that it was started from. */
export const standInName = STAND_IN_NAMES.find((name) => name === basename(process.argv[1] ?? ''))

/** Turns the agent's own events into that member's lines. Throws for any other command line. */
export function voiceOf(name: StandInName, args: string[]): (frame: Frame) => Frame | undefined {
  const standIn: StandIn = STAND_INS[name]
  if (args.join(' ') !== standIn.args) {
    throw new Error(`This practice stand-in only runs as: ${name} ${standIn.args}`)
  }
  let answer = ''
  return ({ type, assistantMessageEvent: update }) => {
    if (type === 'agent_end' && answer) return standIn.lastLine?.(answer)
    if (!isRecord(update)) return
    if (update.type === 'text_end') answer += update.content
    return standIn.lineFor(update)
  }
}
