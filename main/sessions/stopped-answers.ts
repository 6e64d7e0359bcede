import { isAnswer, isStoppedAnswer } from '../../shared/prompts/prompt-outcome'
import { isRecord } from '../../shared/values'
import { readLines } from './read-lines'
import { parseLine, type SessionRecord } from './session-records'

// The Qorvell agent leaves answers that the user stopped out of the messages it
// reports, but keeps them in its session file. They are put back from there.

function messageTime(message: unknown): number | undefined {
  const timestamp = isRecord(message) ? message.timestamp : undefined
  if (typeof timestamp === 'number') return Number.isFinite(timestamp) ? timestamp : undefined
  if (typeof timestamp !== 'string') return undefined
  const asNumber = Number(timestamp)
  const time = Number.isFinite(asNumber) ? asNumber : Date.parse(timestamp)
  return Number.isNaN(time) ? undefined : time
}

interface Entry {
  parentId: unknown
  stoppedAnswer: SessionRecord | undefined
}

/** Oldest first. The branch is the one that ends at the file's last entry. */
async function stoppedAnswersOnBranch(sessionPath: string): Promise<SessionRecord[]> {
  const entries = new Map<string, Entry>()
  let leaf: unknown
  for await (const line of readLines(sessionPath)) {
    const record = parseLine(line)
    if (!isRecord(record) || typeof record.id !== 'string') continue
    const { id, parentId, message } = record
    entries.set(id, { parentId, stoppedAnswer: isStoppedAnswer(message) ? message : undefined })
    leaf = id
  }
  const answers: SessionRecord[] = []
  for (let id = leaf; typeof id === 'string'; ) {
    const entry = entries.get(id)
    // Visited entries leave the map, so a loop of parents ends.
    entries.delete(id)
    if (entry?.stoppedAnswer) answers.push(entry.stoppedAnswer)
    id = entry?.parentId
  }
  return answers.reverse()
}

function restoreStoppedAnswers(
  messages: readonly unknown[],
  answers: readonly SessionRecord[],
): unknown[] {
  const restored = [...messages]
  for (const answer of answers) {
    const time = messageTime(answer)
    if (time === undefined) continue
    const times = restored.map(messageTime)
    const isThere = restored.some((message, index) => times[index] === time && isAnswer(message))
    const first = times.find((other) => other !== undefined)
    if (isThere || (first !== undefined && first > time)) continue
    const next = times.findIndex((other) => other !== undefined && other > time)
    restored.splice(next < 0 ? restored.length : next, 0, answer)
  }
  return restored
}

export async function withStoppedAnswers<T>(reply: T, sessionPath: string): Promise<T> {
  if (!isRecord(reply) || !isRecord(reply.data) || !Array.isArray(reply.data.messages)) return reply
  let answers: SessionRecord[]
  try {
    answers = await stoppedAnswersOnBranch(sessionPath)
  } catch {
    return reply
  }
  if (answers.length === 0) return reply
  const messages = restoreStoppedAnswers(reply.data.messages, answers)
  return { ...reply, data: { ...reply.data, messages } }
}
