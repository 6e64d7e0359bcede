import './rows.css'
import { memo, type ReactNode, useMemo, useState } from 'react'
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
const ROWS_A_BLOCK = 30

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
  startAt?: string
  /** Without it the conversation can only be read. */
  onRetry?: (messageId: string) => void
}) {
  const place =
    startAt === undefined ? -1 : items.findIndex((item) => messageIds(item).includes(startAt))
  const isNear = (index: number) => place >= 0 && index >= place - 2 && index < place + FIRST_ROWS
  const isRepeated = repeatsModel(items, useShowThinking())
  const rows = items.map((item, index) => (
    <ChatRow
      key={item.kind === 'message' ? item.message.id : item.id}
      item={item}
      hideModelHeader={isRepeated[index]!}
      joined={joinClass(messageOf(items[index - 1]), messageOf(item), messageOf(items[index + 1]))}
      isDrawnAtOnce={index >= items.length - FIRST_ROWS || isNear(index)}
      onRetry={onRetry}
    />
  ))
  const blocks = Math.ceil(items.length / ROWS_A_BLOCK)
  return Array.from({ length: blocks }, (_, index) => {
    const [from, to] = [index * ROWS_A_BLOCK, (index + 1) * ROWS_A_BLOCK]
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: rows are only ever added at the end
      <RowBlock key={index} items={items.slice(from, to)} isOld={index < blocks - 2}>
        {rows.slice(from, to)}
      </RowBlock>
    )
  })
})

/** The browser looks at each row by itself in every frame; of old ones it looks at a block. */
function RowBlock({
  items,
  isOld,
  children,
}: {
  items: ChatRenderItem[]
  isOld: boolean
  children: ReactNode
}) {
  // Until the browser has measured it. Once it has, it keeps that.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a first guess is not made anew
  const height = useMemo(
    () => (isOld ? items.reduce((sum, item) => sum + estimateHeight(item), 0) : 0),
    [isOld],
  )
  return (
    <div
      data-row-block
      className={isOld ? 'chat-block-old' : undefined}
      style={isOld ? { containIntrinsicHeight: `auto ${height}px` } : undefined}
    >
      {children}
    </div>
  )
}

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
    onRetry: ((messageId: string) => void) | undefined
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
              readOnly={!onRetry}
            />
          ) : (
            <ToolGroupBubble
              title={item.title}
              messages={item.messages}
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
