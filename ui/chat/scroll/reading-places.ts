import { splitClaudeCliMarkers } from '../../model/messages/claude-cli-markers'
import type { ChatMessage } from '../../model/messages/types'
import { derived } from '../model/derived'
import { prepareChatMessages } from '../model/prepare-messages'
import { findLandmark, type Landmark, landmarkOf } from './landmark'
import { LIVE_ANCHOR_ID, type ScrollAnchor, splitAnchorId } from './scroll-anchor'

/** What the chat shows of a session. */
export interface Conversation {
  messages: ChatMessage[]
  streamingContent: string
  provider?: string
}

interface Place {
  anchor: ScrollAnchor
  landmark?: Landmark
}

/** Lives as long as the page: each session's place is found again whenever it is shown. */
const places = new Map<string, Place>()

export function notePlace(session: string, anchor: ScrollAnchor, shown: Conversation): void {
  places.set(session, {
    anchor,
    landmark: anchor.kind === 'body' ? landmarkAt(anchor.id, shown) : undefined,
  })
}

/** Where the reader left the session, in the conversation as it is now. */
export function placeIn(session: string, shown: Conversation): ScrollAnchor | undefined {
  const { anchor, landmark } = places.get(session) ?? {}
  if (anchor?.kind !== 'body' || !landmark) return anchor
  const rows = rowsOf(shown)
  const [messageId, part] = splitAnchorId(anchor.id)
  if (rows.some(({ id }) => id === messageId)) return anchor
  if (isLive(landmark, shown)) return { ...anchor, id: LIVE_ANCHOR_ID }
  const found = findLandmark(rows, landmark)
  return found ? { ...anchor, id: `${found.id}${part}` } : anchor
}

/** What is left in mid-answer may still stream on return, or be a message by then. */
const isLive = ({ role, outline }: Landmark, shown: Conversation) =>
  role === 'assistant' &&
  shown.streamingContent !== '' &&
  liveLandmark(shown).outline.startsWith(outline)

const rowsOf = ({ messages }: Conversation) =>
  derived(rowsOf, messages, [], () => prepareChatMessages(messages))

function landmarkAt(id: string, shown: Conversation): Landmark | undefined {
  if (id === LIVE_ANCHOR_ID) return liveLandmark(shown)
  const [messageId] = splitAnchorId(id)
  const message = rowsOf(shown).find((row) => row.id === messageId)
  return message && landmarkOf(message)
}

const liveLandmark = ({ streamingContent, provider }: Conversation) =>
  landmarkOf({
    role: 'assistant',
    content: splitClaudeCliMarkers(streamingContent, provider, true).content,
    timestamp: Date.now(),
  })
