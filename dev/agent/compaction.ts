/*
 * Shortens a session by writing down a summary of its older messages together with the entry from
 * which the rest is kept. Everything is checked before the first event goes out, so a refusal
 * leaves neither a lone start event nor an entry in the session.
 */
import type { Agent } from './agent'
import { estimateTokens, messageText } from './messages'

const KEPT_PROMPTS = 1
const SHORT = 160

/** Puts a summary in the place of all but the last prompt and its answer. */
export function compact(agent: Agent, instructions: unknown) {
  const { session } = agent
  const points = session.forkPoints()
  const firstKept = points.at(-KEPT_PROMPTS)
  const before = session.messages()
  const end = before.findLastIndex((message) => message.role === 'user')
  // With no user message the index is -1, which `Math.max` turns into an empty list; a plain -1
  // would take all but the last message.
  const old = before.slice(0, Math.max(end, 0))
  if (agent.run) throw new Error('The agent is still at work')
  if (!firstKept || old.length === 0) throw new Error('There is nothing to compact yet')

  agent.send({ type: 'compaction_start', reason: 'manual' })
  const lines = old.flatMap((message) => {
    // An earlier summary is carried over whole, so that compacting again does not lose what it
    // told.
    if (message.role === 'compactionSummary') return [message.summary]
    if (message.role !== 'user') return []
    const text = messageText(message).replace(/\s+/g, ' ').trim()
    return [`- ${text.length > SHORT ? `${text.slice(0, SHORT)}…` : text}`]
  })
  if (typeof instructions === 'string') lines.push(`Asked to keep in mind: ${instructions}`)
  const result = {
    summary: lines.join('\n'),
    firstKeptEntryId: firstKept.entryId,
    tokensBefore: estimateTokens(before),
  }
  session.append('compaction', result)
  agent.send({ type: 'compaction_end', reason: 'manual', aborted: false, result })
  return result
}
