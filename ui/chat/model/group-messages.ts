import type { Translate } from '../../../shared/i18n'
import type { ChatMessage } from '../../model/messages/types'
import { derived } from './derived'
import type { PreparedMessage } from './prepare-messages'
import { type ToolKind, toolKind, toolTarget } from './tool-vocabulary'

export type ChatRenderItem =
  | { kind: 'message'; message: PreparedMessage }
  | { kind: 'toolGroup'; id: string; title: string; messages: PreparedMessage[] }

/** Tool calls that a run needs to become a group. */
const MIN_GROUP_TOOL_CALLS = 2

/** Folds runs of tool activity; those of a turn that still runs stay apart. */
export function groupToolMessages(
  prepared: PreparedMessage[],
  t: Translate,
  isStreaming = false,
): ChatRenderItem[] {
  const liveBoundary = isStreaming
    ? prepared.findLastIndex(({ role }) => role === 'user')
    : prepared.length
  const items: ChatRenderItem[] = []
  for (let index = 0; index < prepared.length; ) {
    const start = index
    while (index < prepared.length && isToolActivity(prepared[index]!)) index++
    if (index === start) index++
    const run = prepared.slice(start, index)
    const isGroup = start < liveBoundary && countToolCalls(run) >= MIN_GROUP_TOOL_CALLS
    items.push(...(isGroup ? [toolGroup(run, t)] : run.map(messageItem)))
  }
  return items
}

function isToolActivity({ role, content }: ChatMessage): boolean {
  return role === 'toolResult' || (role === 'assistant' && content.trim() === '')
}

const callsOf = ({ role, toolCalls }: ChatMessage) =>
  role === 'assistant' ? (toolCalls ?? []) : []

const countToolCalls = (run: ChatMessage[]) =>
  run.reduce((count, message) => count + callsOf(message).length, 0)

const messageItem = (message: PreparedMessage): ChatRenderItem =>
  derived(messageItem, message, [], () => ({ kind: 'message', message }))

const toolGroup = (run: PreparedMessage[], t: Translate): ChatRenderItem =>
  derived(toolGroup, run[0]!, [t, ...run], () => {
    let title: string | undefined
    return {
      kind: 'toolGroup',
      id: `group-${run[0]!.id}`,
      // Worded when the row is drawn: a long history has hundreds.
      get title() {
        title ??= groupTitle(run, t)
        return title
      },
      messages: run,
    }
  })

/** "Read 2 files, ran a command": what a run did, in the order it began. */
function groupTitle(run: ChatMessage[], t: Translate): string {
  const buckets = new Map<ToolKind | 'other', Set<unknown>>()
  for (const call of run.flatMap(callsOf)) {
    const bucket = toolKind(call.name) ?? 'other'
    const targets = buckets.get(bucket) ?? new Set()
    // A call without a target counts by itself.
    buckets.set(bucket, targets.add(toolTarget(call.name, call.arguments) ?? call))
  }
  return [...buckets]
    .map(([bucket, { size }], index) =>
      t(`tools.${bucket}.${index === 0 ? 'summaryFirst' : 'summaryNext'}`, { count: size }),
    )
    .join(t('tools.summarySeparator'))
}
