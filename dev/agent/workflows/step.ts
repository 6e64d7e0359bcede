/*
 * Plays one step of a workflow run: it marks the record as running, does the step's work and
 * enters the result, resting in between. The record's history is kept in any case, the messages
 * only if there is a session. An abort makes it throw and leaves the record unfinished, which is
 * how a later resume knows to repeat it. The finished record is not saved here; that is up to the
 * caller.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { WorkflowTokenUsage } from '../../../shared/types/workflows'
import type { Session } from '../session'
import type { StepRecord } from './run-file'
import type { Project, Step } from './tour'

const COST_PER_TOKEN = 0.000_01

export interface StepContext {
  project: Project
  /** Where the step's messages are kept in full, if anywhere. */
  session: Session | null
  /** How long it rests between two of its three moves. */
  restMs: number
  signal: AbortSignal
  save(): void
}

/**
 * For 1000 tokens in and 200 out, the total is 1200 and the cost 0.012.
 */
export function tokenUsage(input: number, output: number): WorkflowTokenUsage {
  return { input, output, total: input + output, cost: (input + output) * COST_PER_TOKEN }
}

/** The run's file gets the call and the answer; only a session has the thought and the tool's result. */
export async function runStep(step: Step, record: StepRecord, context: StepContext): Promise<void> {
  const { project, session, restMs, signal, save } = context
  const keep = (role: string, block: object, more = {}) =>
    session?.append('message', {
      message: { role, content: [block], timestamp: Date.now(), ...more },
    })
  const capture = (kind: string, text: string, more = {}) => {
    const timestamp = new Date().toISOString()
    record.history.push({ role: 'assistant', kind, text, timestamp, ...more })
  }
  // Saving first lets the file show the latest move during the rest. An abort rejects the pause
  // and so ends the step.
  const rest = () => {
    save()
    return pause(restMs, undefined, { signal })
  }

  // A step that was broken off starts over, so its earlier history has to go.
  Object.assign(record, { status: 'running', startedAt: new Date().toISOString(), history: [] })
  keep('user', { type: 'text', text: step.prompt })
  keep('assistant', { type: 'thinking', thinking: `That takes the tool \`${step.tool}\`.` })
  await rest()

  const call = {
    type: 'toolCall',
    id: `call-${record.id}`,
    name: step.tool,
    arguments: { path: '.' },
  }
  keep('assistant', call)
  capture('toolCall', JSON.stringify(call.arguments), { toolName: step.tool })
  const { result, said } = await step.work(project)
  // The work gets no signal and runs to its end. Without this check a stopped step would go on to
  // rest, which saves the run once more after it was halted.
  signal.throwIfAborted()
  const found = JSON.stringify(result, null, 2)
  keep('toolResult', { type: 'text', text: found }, { toolCallId: call.id, toolName: step.tool })
  await rest()

  keep('assistant', { type: 'text', text: said }, { stopReason: 'stop' })
  capture('text', said)
  // Tokens are estimated at four characters each and rounded up: 10 characters count as 3.
  const usage = tokenUsage(Math.ceil((step.prompt + found).length / 4), Math.ceil(said.length / 4))
  Object.assign(record, {
    status: 'done',
    endedAt: new Date().toISOString(),
    result,
    resultPreview: said,
    tokens: usage.total,
    tokenUsage: usage,
  })
}
