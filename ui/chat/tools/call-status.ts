import type { ChatToolCall } from '../../model/messages/types'
import type { ToolCallStatus } from '../model/tool-vocabulary'

export function toolCallStatus({
  isExecuting,
  isError,
  result,
}: ChatToolCall): ToolCallStatus | undefined {
  if (isExecuting) return 'running'
  if (isError) return 'error'
  return isError === false || result !== undefined ? 'done' : undefined
}

export function formatCallDuration(ms: number): string {
  if (ms < 1000) return `${ms}ms`
  return `${(ms / 1000).toFixed(ms < 10_000 ? 1 : 0)}s`
}
