import type { WorkflowTranscript } from '../../../shared/types/workflows'
import { isRecord } from '../../../shared/values'
import { isString } from '../../base/arguments'
import type { SessionRecord } from '../../sessions/session-records'
import { boundedString, type Fields, jsonText, listValue } from '../fields'
import { boundedTranscript, MAX_ENTRY_CHARS } from './history'

export interface SessionTranscript extends WorkflowTranscript {
  /** The prompt, which a long history no longer holds. */
  firstUserText: string
}

export function sessionTranscript(records: SessionRecord[]): SessionTranscript {
  const entries = records
    .flatMap(({ type, message, timestamp }) =>
      type === 'message' && isRecord(message)
        ? entriesOf(message).map((entry) => ({ ...entry, role: message.role, timestamp }))
        : [],
    )
    .filter(({ text }) => text)
  const firstUser = entries.find(({ role }) => role === 'user')
  return {
    ...boundedTranscript(entries),
    firstUserText: boundedString(firstUser?.text, MAX_ENTRY_CHARS) ?? '',
  }
}

/** An answer gives an entry for each of its blocks, any other message one in all. */
function entriesOf({ role, content, toolName, isError }: Fields): (Fields & { text: string })[] {
  if (role !== 'assistant') {
    const kind = role === 'toolResult' ? role : 'text'
    return [{ kind, text: contentText(content), toolName, isError: isError === true || undefined }]
  }
  return [content]
    .flat()
    .filter(isRecord)
    .map((block) => ({
      kind: block.type === 'thinking' || block.type === 'toolCall' ? block.type : 'text',
      text: callText(block) ?? spokenText(block) ?? '',
      toolName: block.name,
    }))
}

const spokenText = ({ text, thinking }: Fields) => [text, thinking].find(isString)

const callText = (block: Fields) =>
  block.type === 'toolCall' ? jsonText(block, MAX_ENTRY_CHARS) : undefined

function contentText(content: unknown): string {
  if (isString(content)) return content
  return listValue(content)
    .filter(isRecord)
    .map((block) => spokenText(block) ?? callText(block))
    .filter(Boolean)
    .join('\n')
}
