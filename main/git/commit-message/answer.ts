import { endedAnswer } from '../../../shared/prompts/prompt-outcome'
import { isRecord, parseRecord } from '../../../shared/values'
import { failed } from './failure'
import { MAX_SUBJECT_LENGTH } from './prompt'

/** At a blank, unless that would leave less than half; never within a character, however it is made up. */
function truncateAtWord(text: string, limit: number): string {
  if (text.length <= limit) return text
  const characters = new Intl.Segmenter('en', { granularity: 'grapheme' })
  let end = 0
  for (const { index, segment } of characters.segment(text)) {
    if (index + segment.length > limit) break
    end = index + segment.length
  }
  const head = text.slice(0, end)
  const blank = head.lastIndexOf(' ')
  return (blank > limit / 2 ? head.slice(0, blank) : head).trimEnd()
}

/** Models like to dress up what was to be one bare line. */
export function normalizeCommitSubject(text: string): string {
  const lines = text.split(/\r?\n/).map((line) => line.trim())
  const subject = (lines.find((line) => line && !line.startsWith('```')) ?? '')
    .replace(/\p{Cc}/gu, ' ')
    .replace(/^[-*>#]+\s+/, '')
    .replace(/^(?:commit\s+message|commit\s+subject|subject)\s*:\s*/i, '')
    .replace(/^["'`*]+|["'`*]+$/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  if (!subject) throw failed('empty answer')
  return truncateAtWord(subject, MAX_SUBJECT_LENGTH)
}

function textOf(content: unknown): string {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content
    .map((block) => (isRecord(block) && block.type === 'text' ? String(block.text ?? '') : ''))
    .join('')
}

/** Takes the subject out of the events that the agent has printed. */
export function parseCommitMessageOutput(output: string): string {
  let answer: Record<string, unknown> | undefined
  for (const line of output.split('\n')) {
    answer = endedAnswer(parseRecord(line) ?? {}) ?? answer
  }
  if (!answer) throw failed('no assistant message')
  const { stopReason, content } = answer
  if (stopReason !== undefined && stopReason !== 'stop') throw failed('incomplete assistant answer')
  if (
    Array.isArray(content) &&
    content.some((block) => isRecord(block) && block.type === 'toolCall')
  ) {
    throw failed('unexpected tool call')
  }
  return normalizeCommitSubject(textOf(content))
}
