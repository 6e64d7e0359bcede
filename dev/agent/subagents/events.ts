/*
 * Keeps the subagents that were reported in this process and tells the application about them, by
 * events and in answer to commands. `reportByEvents` is called on each change of a subagent; it
 * files the subagent first and sends events only while the subscription is on. The commands read
 * from that same map, so they also work without a subscription.
 */
import type { Agent } from '../agent'
import type { Frame } from '../wire'
import type { Subagent } from './subagent'

// Qorvell reports its subagents itself: by events, once it was asked to, and by two commands.

const known = new Map<unknown, Subagent>()
/**
 * Any level other than `progress` switches this off again.
 */
let isSubscribed = false

export const reportByEvents =
  (agent: Agent) =>
  (subagent: Subagent): void => {
    const { id, name, task, status, progress } = subagent
    // Must be read before the `set` below, or no subagent would ever count as new.
    const isNew = !known.has(id)
    known.set(id, subagent)
    if (!isSubscribed) return
    const lifecycle = (status: string) =>
      agent.send({
        type: 'subagent_lifecycle',
        payload: { id, status, agent: name, description: task },
      })
    if (isNew) lifecycle('started')
    // An ended subagent gets a lifecycle event with its last status in place of progress.
    if (status !== 'running') lifecycle(status)
    else agent.send({ type: 'subagent_progress', payload: { agent: name, task, progress } })
  }

export const SUBAGENT_COMMANDS = {
  set_subagent_subscription: (_agent: Agent, { level }: Frame) => {
    isSubscribed = level === 'progress'
  },

  get_subagents: () => ({
    subagents: [...known.values()].map(({ id, status, name, task, progress }) => ({
      ...{ id, status, agent: name, task, progress },
    })),
  }),

  /** The cursor counts the bytes of the session's entries, a line each. */
  get_subagent_messages: (_agent: Agent, { subagentId, fromByte }: Frame) => {
    const subagent = known.get(subagentId)
    if (!subagent) throw new Error(`No subagent ${subagentId}`)
    let nextByte = 0
    const messages = subagent.session.entries.flatMap((entry) => {
      // Compares where the entry begins. With entries of 100 and 50 bytes, a `fromByte` of 100
      // skips the first, returns the second and gives 150 as `nextByte`. Entries without a message
      // still move the cursor.
      const isNew = nextByte >= Number(fromByte)
      nextByte += Buffer.byteLength(`${JSON.stringify(entry)}\n`)
      return (isNew && entry.message) || []
    })
    return { messages, nextByte, reset: false }
  },
}
