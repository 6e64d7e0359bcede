import { StringDecoder } from 'node:string_decoder'
import { MAX_COUNCIL_TEXT_LENGTH } from '../../shared/agent/council'
import { t } from '../../shared/i18n'
import { cutText } from '../../shared/text/cut-text'
import type { CouncilMemberId } from '../../shared/types/settings'
import { parseRecord } from '../../shared/values'
import { LineReader } from '../agent/rpc/line-reader'
import { isString } from '../base/arguments'
import { STREAM_READERS } from './stream-lines'

/** Longer lines carry whole files that a tool has read, never a plan. */
const MAX_LINE_LENGTH = 16 * 1024 * 1024
/** A program that prints without end must not keep the page busy until its time is up. */
const MAX_STREAMED_LENGTH = 10 * MAX_COUNCIL_TEXT_LENGTH

const append = (kept: string, text: string) =>
  kept.length > MAX_COUNCIL_TEXT_LENGTH ? kept : kept + text

/** Messages stand apart by a blank line. */
const appendMessage = (kept: string, message: string) =>
  message.trim() ? append(kept && `${kept.trimEnd()}\n\n`, message) : kept

/** Also one that was cut off. */
const isEventLine = (line: string) =>
  line.startsWith('{"type":') || isString(parseRecord(line)?.type)

/** Whoever reads a text that was cut is told so. */
function withinBound(text: string): string {
  if (text.length <= MAX_COUNCIL_TEXT_LENGTH) return text
  const note = `\n\n${t('errors.council.outputCut')}`
  return cutText(text, MAX_COUNCIL_TEXT_LENGTH - note.length) + note
}

/** Reads what one run prints into its plan, and keeps a bounded part of the rest. */
export class ConsultantOutput {
  /** `message` is the one being written, `plan` those before it. */
  private readonly kept = { plan: '', message: '', stdout: '', stderr: '' }
  private readonly decoders = { stdout: new StringDecoder(), stderr: new StringDecoder() }
  private readonly lines = new LineReader(
    { onLine: (line) => this.readLine(line), onOverlongLine: () => {} },
    MAX_LINE_LENGTH,
  )
  private final = ''
  private unsent = ''
  private streamedLength = 0
  private isMessageNew = false
  /** Why the last message is no answer; it may not say so. Null for one that ended well. */
  failure: string | null = null

  constructor(
    private readonly id: CouncilMemberId,
    private readonly listeners: {
      onChunk(text: string): void
      /** A line without text, such as the report of a tool call. */
      onOtherLine(): void
    },
  ) {}

  take(stream: 'stdout' | 'stderr', bytes: Buffer): void {
    this.kept[stream] = append(this.kept[stream], this.decoders[stream].write(bytes))
    if (stream === 'stderr') return
    this.lines.push(bytes)
    this.send()
  }

  /** The last line may lack its line break. */
  end(): void {
    this.lines.end()
    this.send()
  }

  /** Of a program that knows no events, all that it prints. */
  get plan(): string {
    const { plan, message, stdout } = this.kept
    const answer = this.final.trim() || appendMessage(plan, message)
    const isPlainText = this.remarks === stdout
    return withinBound(answer || (isPlainText ? stdout : ''))
  }

  /** Whatever says best why the run has failed. */
  get reason(): string {
    const candidates = [this.failure ?? '', this.kept.stderr, this.remarks, this.final]
    return withinBound(candidates.map((text) => text.trim()).find(Boolean) ?? '')
  }

  get stdout(): string {
    return withinBound(this.kept.stdout)
  }

  /** What was printed beside the events. */
  private get remarks(): string {
    const lines = this.kept.stdout.split('\n')
    return lines.filter((line) => !isEventLine(line)).join('\n')
  }

  private readLine(line: string): void {
    const event = parseRecord(line)
    const text = event && STREAM_READERS[this.id](event)
    if (!text) {
      this.listeners.onOtherLine()
      return
    }
    const { plan = '', display = '', final = this.final, failure } = text
    this.final = final
    this.kept.message = append(this.kept.message, plan)
    this.show(plan || display)
    if (failure !== undefined) this.endMessage(failure)
  }

  private endMessage(failure: string | null): void {
    const { plan, message } = this.kept
    if (failure === null) this.kept.plan = appendMessage(plan, message)
    this.kept.message = ''
    this.failure = failure
    this.isMessageNew = true
  }

  private show(text: string): void {
    if (!text) return
    const isFirst = this.streamedLength + this.unsent.length === 0
    if (this.isMessageNew && !isFirst) this.unsent += '\n\n'
    this.isMessageNew = false
    this.unsent += text
  }

  /** Pieces that arrived together go out as one. */
  private send(): void {
    const chunk = this.unsent.slice(0, MAX_STREAMED_LENGTH - this.streamedLength)
    this.unsent = ''
    this.streamedLength += chunk.length
    if (chunk) this.listeners.onChunk(chunk)
  }
}
