/*
 * Plays out the work on one prompt as frames, while the finished messages go into the session.
 * Thinking, text and tool calls are gathered in one open assistant message. Running tools closes
 * that message, records a result for each call and ends the turn, so the next piece of text opens
 * a new turn. The open message and the open turn are state that the methods share. One abort
 * signal reaches the pauses and the tools; a stop surfaces as a rejection, and finish then closes
 * what was left open.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '../../shared/values'
import {
  type AssistantMessage,
  estimateTokens,
  type Message,
  type TextBlock,
  type ToolCallBlock,
  type ToolResultMessage,
} from './messages'
import type { Frame } from './wire'

export interface ToolOutcome {
  text: string
  isError?: boolean
  details?: unknown
}

/**
 * A known outcome wins over perform, and perform wins over the toolbox. Unlike execute, perform is
 * handed no abort signal.
 */
export interface ToolCall {
  name: string
  arguments: Record<string, unknown>
  /** Told beforehand by a script; the tool itself then stays idle. */
  outcome?: ToolOutcome
  /** Does the work in place of a tool of the toolbox. */
  perform?(onProgress: (text: string, details?: unknown) => void): Promise<ToolOutcome>
}

export interface RunContext {
  send(frame: Frame): void
  /** Puts a finished message into the session. */
  record(message: Message): void
  remembered(): Message[]
  model: { provider: string; id: string }
  /** Milliseconds between two pieces of streamed text. */
  pace: number
  /**
   * Reached only when a call brings neither outcome nor perform. A rejection becomes an error
   * result and does not end the run by itself.
   */
  execute(
    call: ToolCallBlock,
    signal: AbortSignal,
    onProgress: (text: string) => void,
  ): Promise<ToolOutcome>
  /** A steering message waits: the rest of the plan gives way to it. */
  isSteered(): boolean
}

/** Ends an answer early because the user sent something in the middle of it. */
export class Steered extends Error {}

const textBlock = (text: string): TextBlock[] => [{ type: 'text', text }]

/** The work on one prompt, told as events while it happens. */
export class Run {
  private readonly stopper = new AbortController()
  /**
   * Null between messages. The object is filled in place while it streams, and is recorded only
   * when it is closed.
   */
  private message: AssistantMessage | null = null
  /**
   * Stays true while the tools run, after their message has been closed, until closeTurn ends the
   * turn.
   */
  private turnOpen = false

  constructor(private readonly context: RunContext) {}

  get signal(): AbortSignal {
    return this.stopper.signal
  }

  stop(): void {
    this.stopper.abort()
  }

  think(text: string): Promise<void> {
    return this.stream('thinking', text)
  }

  say(text: string): Promise<void> {
    return this.stream('text', text)
  }

  async call(name: string, args: Record<string, unknown>): Promise<ToolOutcome> {
    const [outcome] = await this.callAll([{ name, arguments: args }])
    return outcome as ToolOutcome
  }

  /** One message may ask for several tools; each runs in turn. */
  async callAll(calls: ToolCall[]): Promise<ToolOutcome[]> {
    const message = this.openMessage()
    const blocks: ToolCallBlock[] = []
    // All calls are streamed before the first tool runs, because the message that asks for them
    // has to be closed and recorded ahead of their results.
    for (const call of calls) blocks.push(await this.streamCall(message, call))
    this.closeMessage('toolUse')
    const outcomes: ToolOutcome[] = []
    const results: ToolResultMessage[] = []
    // Tool failures do not break this loop. After a stop the remaining calls still get an error
    // result each, so no recorded call is left without an answer.
    for (const [index, block] of blocks.entries()) {
      const outcome = await this.runTool(block, calls[index])
      outcomes.push(outcome)
      results.push(this.recordResult(block, outcome))
    }
    this.closeTurn(message, results)
    // Checked only once the turn is closed, so the results are already recorded. A stop takes
    // precedence over a waiting steering message.
    this.signal.throwIfAborted()
    if (this.context.isSteered()) throw new Steered()
    return outcomes
  }

  /** The model's answer fails, and it is asked once more. */
  retry(errorMessage: string): void {
    // Fetched before finish, which clears the field; agent_end still needs the message. If nothing
    // is open, this opens an empty one to carry the error.
    const failed = this.openMessage()
    this.finish('error', errorMessage)
    this.context.send({ type: 'agent_end', messages: [failed] })
    this.context.send({ type: 'auto_retry_start', attempt: 1, maxAttempts: 3, errorMessage })
    this.context.send({ type: 'agent_start' })
  }

  /** Closes whatever is open; a run that was stopped or failed always leaves a message saying so. */
  finish(stopReason: 'stop' | 'aborted' | 'error', errorMessage?: string): void {
    // With stop and nothing open, as right after callAll, finish sends nothing. With aborted or
    // error at that same point it sends turn_start, message_start, message_end and turn_end.
    if (stopReason !== 'stop') this.openMessage()
    const message = this.message
    if (!message) return
    this.closeMessage(stopReason, errorMessage)
    this.closeTurn(message, [])
  }

  /**
   * Returns the open message or begins one, with turn_start sent first if no turn is open. Callers
   * can use it without knowing which case holds.
   */
  private openMessage(): AssistantMessage {
    if (this.message) return this.message
    if (!this.turnOpen) {
      this.turnOpen = true
      this.context.send({ type: 'turn_start' })
    }
    const { provider, id } = this.context.model
    this.message = {
      role: 'assistant',
      content: [],
      provider,
      model: id,
      usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
      timestamp: Date.now(),
    }
    this.context.send({ type: 'message_start', message: this.message })
    return this.message
  }

  private closeMessage(stopReason: AssistantMessage['stopReason'], errorMessage?: string): void {
    const message = this.openMessage()
    message.stopReason = stopReason
    if (errorMessage !== undefined) message.errorMessage = errorMessage
    // Read before the message is recorded, so the input estimate leaves this answer out, while the
    // output estimate covers it alone.
    message.usage.input = estimateTokens(this.context.remembered())
    message.usage.output = estimateTokens([message])
    this.message = null
    this.context.record(message)
    this.context.send({ type: 'message_end', message })
  }

  private closeTurn(message: AssistantMessage, toolResults: ToolResultMessage[]): void {
    this.turnOpen = false
    this.context.send({ type: 'turn_end', message, toolResults })
  }

  private update(event: Record<string, unknown>): void {
    this.context.send({ type: 'message_update', assistantMessageEvent: event })
  }

  private async stream(kind: 'text' | 'thinking', text: string): Promise<void> {
    const { content } = this.openMessage()
    const block =
      kind === 'text'
        ? { type: 'text' as const, text: '' }
        : { type: 'thinking' as const, thinking: '' }
    // push returns the new length, so one less is the position of this block. Blocks are only ever
    // appended, so the index stays valid.
    const contentIndex = content.push(block) - 1
    this.update({ type: `${kind}_start`, contentIndex })
    // Each piece is a word with the white space after it: "Hello big world" gives "Hello ", "big "
    // and "world", then an empty match that is skipped. Joined together, the pieces are the text
    // unchanged.
    for (const delta of text.match(/\S*\s*/g) ?? []) {
      if (!delta) continue
      // A stop is thrown before the next piece is added, so the message keeps exactly the text
      // that was already sent, and no end event follows.
      await this.rest()
      if (block.type === 'text') block.text += delta
      else block.thinking += delta
      this.update({ type: `${kind}_delta`, contentIndex, delta })
    }
    this.update({ type: `${kind}_end`, contentIndex, content: text })
  }

  private async streamCall(message: AssistantMessage, call: ToolCall): Promise<ToolCallBlock> {
    await this.rest()
    const toolCall: ToolCallBlock = {
      type: 'toolCall',
      id: `call_${randomUUID().slice(0, 8)}`,
      name: call.name,
      arguments: call.arguments,
    }
    const contentIndex = message.content.push(toolCall) - 1
    // The arguments go out whole in a single delta, not word by word like text.
    const delta = JSON.stringify(call.arguments)
    this.update({ type: 'toolcall_start', contentIndex, toolCall })
    this.update({ type: 'toolcall_delta', contentIndex, toolCall, delta })
    this.update({ type: 'toolcall_end', contentIndex, toolCall })
    return toolCall
  }

  private async runTool(call: ToolCallBlock, asked?: ToolCall): Promise<ToolOutcome> {
    const about = { toolCallId: call.id, toolName: call.name }
    const send = (type: string, fields: object) => this.context.send({ type, ...about, ...fields })
    send('tool_execution_start', { args: call.arguments })
    const onProgress = (text: string, details?: unknown) =>
      send('tool_execution_update', {
        args: call.arguments,
        partialResult: { content: textBlock(text), details },
      })
    let outcome: ToolOutcome
    try {
      // Inside the try on purpose: a call that comes after the stop still sends its end event and
      // yields a result.
      this.signal.throwIfAborted()
      // Without perform the optional call gives undefined, and the second ?? falls through to
      // execute.
      outcome =
        asked?.outcome ??
        (await (asked?.perform?.(onProgress) ??
          this.context.execute(call, this.signal, onProgress)))
    } catch (error) {
      const text = messageOf(error)
      // Once the signal is aborted, whatever error the tool threw is reported as the stop.
      outcome = { text: this.signal.aborted ? 'Stopped by the user' : text, isError: true }
    }
    send('tool_execution_end', {
      result: { content: textBlock(outcome.text), details: outcome.details },
      isError: outcome.isError === true,
    })
    return outcome
  }

  private recordResult(call: ToolCallBlock, outcome: ToolOutcome): ToolResultMessage {
    const message: ToolResultMessage = {
      role: 'toolResult',
      toolCallId: call.id,
      toolName: call.name,
      content: textBlock(outcome.text),
      details: outcome.details,
      isError: outcome.isError === true,
      timestamp: Date.now(),
    }
    this.context.record(message)
    this.context.send({ type: 'message_start', message })
    this.context.send({ type: 'message_end', message })
    return message
  }

  /** As long as it takes to write that many words. */
  async rest(words = 1): Promise<void> {
    // With a pace of 0 there is no pause to interrupt, so this check is what notices a stop. With
    // a pace of 20, five words take 100 milliseconds.
    this.signal.throwIfAborted()
    const time = this.context.pace * words
    if (time > 0) await pause(time, undefined, { signal: this.signal })
  }
}
