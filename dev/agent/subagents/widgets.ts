/*
 * Reports background runs through `setWidget` requests whose single line is a prefix followed by
 * JSON. `reportByWidget` registers a run and returns the function that sends a snapshot at each
 * change; `inspectSubagents` later looks runs up in the same map to answer questions about their
 * messages. Runs are never removed, so ended ones can still be inspected.
 */
import { randomUUID } from 'node:crypto'
import type { Agent } from '../agent'
import { type Message, messageText } from '../messages'
import type { Subagent } from './subagent'

// Vell's subagents extension tells of its background runs by widgets, each a line of JSON.

const runs = new Map<string, Subagent[]>()

/**
 * `JSON.stringify` escapes line breaks, so the content stays on one line whatever the texts hold.
 */
function setWidget(agent: Agent, widgetKey: string, prefix: string, content: object): void {
  const widgetLines = [prefix + JSON.stringify(content)]
  agent.send({
    type: 'extension_ui_request',
    id: randomUUID(),
    method: 'setWidget',
    ...{ widgetKey, widgetLines },
  })
}

/**
 * One running step makes the whole run `running`; otherwise the first step's status stands for
 * all. No steps give undefined.
 */
const stateOf = (steps: Subagent[]) =>
  (steps.find(({ status }) => status === 'running') ?? steps[0])?.status

/**
 * The run is registered at this call, not at the first change. Each snapshot lists all registered
 * runs, not just this one.
 */
export function reportByWidget(agent: Agent, asyncId: string, subagents: Subagent[]): () => void {
  runs.set(asyncId, subagents)
  return () =>
    setWidget(agent, 'subagent-async', 'VELL_SUBAGENT_ASYNC_JSON:', {
      kind: 'vell-subagents.async-status-snapshot',
      runs: [...runs].map(([id, steps]) => ({
        id,
        label: steps.map(({ name }) => name).join(', '),
        state: stateOf(steps),
        children: steps.map(({ id, task, status, startedAt, endedAt, progress }) => ({
          ...{ id, kind: 'subagent', label: task, state: status },
          ...{ startedAt, endedAt, updatedAt: Date.now() },
          activity: { currentTool: progress.currentTool, toolCount: progress.toolCount },
        })),
      })),
    })
}

/**
 * One message can give several lines or none: a text with two tool calls gives three, and blocks
 * of other types are dropped.
 */
function linesOf(message: Message): object[] {
  const { role } = message
  if (role === 'compactionSummary') return []
  if (role === 'toolResult') {
    const { toolName: name, isError } = message
    return [{ role, kind: 'toolResult', name, text: messageText(message), isError }]
  }
  return message.content.flatMap((block): object[] => {
    if (block.type === 'text') return [{ role, kind: 'text', text: block.text }]
    if (block.type !== 'toolCall') return []
    return [{ role, kind: 'toolCall', name: block.name, text: JSON.stringify(block.arguments) }]
  })
}

/** Serves `/subagents-inspect-rpc REQUEST RUN [STEP] --lines COUNT`. */
export function inspectSubagents(agent: Agent, words: string[]): void {
  const [requestId, asyncId = '', childId] = words.slice(0, -2)
  const answer = (fields: object) =>
    setWidget(agent, 'subagent-inspect', 'VELL_SUBAGENT_INSPECT_JSON:', {
      ...{ kind: 'vell-subagents.inspect-reply', requestId },
      ...fields,
    })
  // An unknown run becomes an empty list, and so ends as `not_found` just like an unknown step.
  const run = runs.get(asyncId) ?? []
  const steps = run.filter(({ id }) => childId === undefined || id === childId)
  if (words.at(-2) !== '--lines') answer({ error: { code: 'invalid_request' } })
  else if (steps.length === 0) answer({ error: { code: 'not_found' } })
  else {
    // The lines stand step after step, not by time, so the cut below keeps the end of the last
    // step first.
    const lines = steps.flatMap(({ session }) => session.messages().flatMap(linesOf))
    // A step that has not completed has no final output, and one such step leaves out the joined
    // text.
    const outputs = steps.map(({ finalOutput }) => finalOutput)
    answer({
      messages: lines.slice(-Number(words.at(-1))),
      status: stateOf(run),
      finalOutput: outputs.includes(undefined) ? undefined : outputs.join('\n'),
    })
  }
}
