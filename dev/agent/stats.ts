/*
 * Sums up a session in numbers: messages by role, tool calls, tokens used and how full the context
 * window is. The counts and token sums come from the messages on the session's current branch,
 * while the context figure is an estimate over `session.messages()`, so the two need not agree.
 */
import type { Agent } from './agent'
import { estimateTokens } from './messages'

export function sessionStats(agent: Agent) {
  const { session, model } = agent
  // Entries that carry no message are left out of every count.
  const all = session.branch().flatMap((entry) => (entry.message ? [entry.message] : []))
  const count = (role: string) => all.filter((message) => message.role === role).length
  const tokens = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 }
  let toolCalls = 0
  for (const message of all) {
    if (message.role !== 'assistant') continue
    toolCalls += message.content.filter((block) => block.type === 'toolCall').length
    tokens.input += message.usage?.input ?? 0
    // A message without usage adds nothing; the cache figures stay 0 and are not part of the
    // total.
    tokens.output += message.usage?.output ?? 0
  }
  tokens.total = tokens.input + tokens.output
  const used = estimateTokens(session.messages())
  const { contextWindow } = model
  return {
    sessionFile: session.file ?? undefined,
    sessionId: session.header.id,
    userMessages: count('user'),
    assistantMessages: count('assistant'),
    toolCalls,
    toolResults: count('toolResult'),
    totalMessages: all.length,
    tokens,
    cost: 0,
    contextUsage: { tokens: used, contextWindow, percent: (used / contextWindow) * 100 },
  }
}
