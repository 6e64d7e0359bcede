import { formatAttachedFile, peelAttachedFiles } from '../../../shared/prompts/attached-files'
import type { AgentImage } from '../../../shared/types/agent'
import type { ComposerAttachment } from '../../../shared/types/files'
import type { ChatImageAttachment, ChatMessage } from '../messages/types'
import { ownWordsOf } from './own-words'

/** What the composer holds: the text as typed and what is attached to it. */
export interface ComposerDraft {
  text: string
  attachments: ComposerAttachment[]
}

export const EMPTY_COMPOSER_DRAFT: ComposerDraft = { text: '', attachments: [] }

export interface SendPromptOptions {
  images?: AgentImage[]
  /** The same images, for the chat's own copy of the message. */
  attachments?: ChatImageAttachment[]
}

export interface ComposedPrompt {
  message: string
  options?: SendPromptOptions
}

export function composePrompt(text: string, attachments: ComposerAttachment[]): ComposedPrompt {
  let message = text
  const images: AgentImage[] = []
  const shown: ChatImageAttachment[] = []
  for (const attachment of attachments) {
    if (attachment.kind === 'text') {
      message += formatAttachedFile(attachment.name, attachment.content)
    } else {
      const { mimeType, data } = attachment.image
      images.push({ type: 'image', mimeType, data })
      shown.push({ kind: 'image', name: attachment.name, mimeType, data })
    }
  }
  return images.length > 0 ? { message, options: { images, attachments: shown } } : { message }
}

/** For a message that is sent again. What a long history left out can't be. */
export function imagesOf({
  attachments = [],
}: Pick<ChatMessage, 'attachments'>): SendPromptOptions | undefined {
  const shown = attachments.filter(({ data }) => data !== '')
  if (shown.length === 0) return undefined
  return {
    images: shown.map(({ mimeType, data }) => ({ type: 'image', mimeType, data })),
    attachments: shown,
  }
}

/** Takes a composed prompt apart again, so that one that was not sent can be edited and sent later. */
export function draftOfPrompt({ message, options }: ComposedPrompt): ComposerDraft {
  const { text, files } = peelAttachedFiles(ownWordsOf(message))
  const returned = (name: string, index: number) => `returned://${index}/${name}`
  return {
    text,
    attachments: [
      ...files.map(({ name, content }, index) => ({
        kind: 'text' as const,
        name,
        path: returned(name, index),
        content,
      })),
      ...(options?.images ?? []).map((image, index) => {
        const name = options?.attachments?.[index]?.name ?? image.name ?? ''
        return { kind: 'image' as const, name, path: returned(name, files.length + index), image }
      }),
    ],
  }
}
