import type { ChatRenderItem } from '../model/group-messages'

const LINE_PX = 23
const LINE_CHARS = 95
const FRAME_PX = 60
const MAX_LINES = 400

/** Near enough for a scroll bar that hardly moves while rows find their true height. */
export function estimateHeight(item: ChatRenderItem): number {
  if (item.kind === 'toolGroup') return FRAME_PX + LINE_PX
  const { role, content, toolCalls = [] } = item.message
  if (role === 'system') return FRAME_PX
  if (role === 'toolResult') return FRAME_PX
  let lines = 0
  for (let at = 0; at >= 0 && lines < MAX_LINES; ) {
    const end = content.indexOf('\n', at)
    lines += Math.ceil(((end < 0 ? content.length : end) - at) / LINE_CHARS)
    at = end < 0 ? -1 : end + 1
  }
  return FRAME_PX + lines * LINE_PX + toolCalls.length * 2 * LINE_PX
}
