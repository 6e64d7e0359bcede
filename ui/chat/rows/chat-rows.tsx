import './rows.css'
import { memo, useState } from 'react'
import { useShowThinking } from '../bubbles/bubble-settings'
import { MessageBubble } from '../bubbles/message-bubble'
import type { ChatRenderItem } from '../model/group-messages'
import { joinClass } from '../model/hanging-results'
import { repeatsModel } from '../model/model-heads'
import { ToolGroupBubble } from '../tools/tool-group-bubble'
import { estimateHeight } from './estimate-height'
import { useFilling } from './row-filler'

/** Rows drawn at once around the place where the reader starts; about what a screen holds. */
const FIRST_ROWS = 8

/**
 * All rows of a conversation as real elements. The browser skips what is off the screen, and of a
 * long history only the part that is read first is drawn at once.
 */
export const ChatRows = memo(function ChatRows({
  items,
  startAt,
  onRetry,
}: {
  items: ChatRenderItem[]
  /** The message at which the reader left; without it, the end. */
  startAt: string | undefined
  onRetry: (messageId: string) => void
}) {
  const place =
    startAt === undefined ? -1 : items.findIndex((item) => messageIds(item).includes(startAt))
  const isNear = (index: number) => place >= 0 && index >= place - 2 && index < place + FIRST_ROWS
  const isRepeated = repeatsModel(items, useShowThinking())
  return items.map((item, index) => (
    <ChatRow
      key={item.kind === 'message' ? item.message.id : item.id}
      item={item}
      hideModelHeader={isRepeated[index]!}
      joined={joinClass(messageOf(items[index - 1]), messageOf(item), messageOf(items[index + 1]))}
      isDrawnAtOnce={index >= items.length - FIRST_ROWS || isNear(index)}
      onRetry={onRetry}
    />
  ))
})

const messageOf = (item: ChatRenderItem | undefined) =>
  item?.kind === 'message' ? item.message : undefined

const messageIds = (item: ChatRenderItem) =>
  item.kind === 'message' ? [item.message.id] : item.messages.map(({ id }) => id)

const ChatRow = memo(
  function ChatRow({
    item,
    hideModelHeader,
    joined,
    isDrawnAtOnce,
    onRetry,
  }: {
    item: ChatRenderItem
    hideModelHeader: boolean
    joined: string
    isDrawnAtOnce: boolean
    onRetry: (messageId: string) => void
  }) {
    const [row, isFilled] = useFilling(isDrawnAtOnce)
    const [height] = useState(() => estimateHeight(item))

    return (
      <div
        ref={row}
        className={`chat-row${joined}`}
        style={isFilled ? { containIntrinsicHeight: `auto ${height}px` } : { height }}
      >
        {isFilled &&
          (item.kind === 'message' ? (
            <MessageBubble
              message={item.message}
              onRetry={onRetry}
              hideModelHeader={hideModelHeader}
            />
          ) : (
            <ToolGroupBubble
              title={item.title}
              messages={item.messages}
              onRetry={onRetry}
              hideModelHeader={hideModelHeader}
            />
          ))}
      </div>
    )
  },
  // Where the reading starts matters only to rows that are new.
  (before, after) =>
    before.item === after.item &&
    before.hideModelHeader === after.hideModelHeader &&
    before.joined === after.joined &&
    before.onRetry === after.onRetry,
)
