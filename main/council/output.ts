import { StringDecoder } from 'node:string_decoder'
import { MAX_COUNCIL_TEXT_LENGTH } from '../../shared/agent/council'
import { t } from '../../shared/i18n'
import { cutText } from '../../shared/text/cut-text'
import type { CouncilMemberId } from '../../shared/types/settings'
import { LineReader } from '../agent/rpc/line-reader'
import { STREAM_PARSERS } from './stream-lines'

/** Longer lines carry whole files that a tool has read, never a plan. */
const MAX_LINE_LENGTH = 16 * 1024 * 1024
/** A program that prints without end must not keep the page busy until its time is up. */
const MAX_STREAMED_LENGTH = 10 * MAX_COUNCIL_TEXT_LENGTH

const append = (kept: string, text: string) =>
  kept.length > MAX_COUNCIL_TEXT_LENGTH ? kept : kept + text

/** Whoever reads a text that was cut is told so. */
function withinBound(text: string): string {
  if (text.length <= MAX_COUNCIL_TEXT_LENGTH) return text
  const note = `\n\n${t('errors.council.outputCut')}`
  return cutText(text, MAX_COUNCIL_TEXT_LENGTH - note.length) + note
}

/** Reads what one run prints into its plan, and keeps a bounded part of the rest. */
export class ConsultantOutput {
  private readonly kept = { plan: '', stdout: '', stderr: '' }
  private readonly decoders = { stdout: new StringDecoder(), stderr: new StringDecoder() }
  private readonly lines = new LineReader(
    { onLine: (line) => this.readLine(line), onOverlongLine: () => {} },
    MAX_LINE_LENGTH,
  )
  private final: string | undefined
  private unsent = ''
  private streamedLength = 0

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

  get plan(): string {
    return withinBound(this.final ?? this.kept.plan)
  }

  get stdout(): string {
    return withinBound(this.kept.stdout)
  }

  get stderr(): string {
    return withinBound(this.kept.stderr)
  }

  private readLine(line: string): void {
    const text = STREAM_PARSERS[this.id](line.trim())
    if (!text) {
      this.listeners.onOtherLine()
      return
    }
    this.final = text.final ?? this.final
    this.kept.plan = append(this.kept.plan, text.plan ?? '')
    this.unsent += text.plan ?? text.display ?? ''
  }

  /** Pieces that arrived together go out as one. */
  private send(): void {
    const chunk = this.unsent.slice(0, MAX_STREAMED_LENGTH - this.streamedLength)
    this.unsent = ''
    this.streamedLength += chunk.length
    if (chunk) this.listeners.onChunk(chunk)
  }
}
