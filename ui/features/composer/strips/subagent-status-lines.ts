import { stripAnsi } from '../../../model/messages/agent-message'

const STATUS_KEYS = ['subagent-slash', 'subagent-slash-text', 'subagents-edit']

/** What some agents report of their subagents in place of tasks. */
export const subagentStatusLines = (statuses: Record<string, string>): string[] =>
  STATUS_KEYS.flatMap((key) => stripAnsi(statuses[key] ?? '') || [])
