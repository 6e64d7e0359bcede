import { useEffect, useRef, useState } from 'react'
import type { ChatMessage } from '../../model/messages/types'
import { draftOfPrompt, imagesOf } from '../../model/prompts/compose-prompt'
import { useAppStore } from '../../store'
import { shownWorkspaceId } from '../../store/prompts/composer'
import { wholePrompt } from '../../store/prompts/send-again'

interface PromptEdit {
  before: string
  text: string
  workspaceId: string
}

/** Rewords an earlier prompt. If its row goes before that is sent, the message box takes it over. */
export function usePromptEdit(message: ChatMessage) {
  const [edit, setEdit] = useState<PromptEdit | null>(null)
  /** What would be lost with the row; nothing that is on its way to the agent. */
  const unsent = useRef<PromptEdit | null>(null)

  function change(next: PromptEdit | null) {
    unsent.current = next
    setEdit(next)
  }

  // Not a layout effect: the composer saves its own text in one, which could replace this text.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the row goes
  useEffect(
    () => () => {
      if (!unsent.current) return
      const { before, text, workspaceId } = unsent.current
      if (text === before || text.trim() === '') return
      const prompt = { message: text, options: imagesOf(message) }
      useAppStore.getState().returnToComposer(workspaceId, draftOfPrompt(prompt))
    },
    [],
  )

  return {
    text: edit?.text ?? null,
    begin: async () => {
      const text = await wholePrompt(useAppStore.getState, message)
      if (text === undefined) return
      change({ before: text, text, workspaceId: shownWorkspaceId(useAppStore.getState()) })
    },
    type: (text: string) => edit && change({ ...edit, text }),
    cancel: () => change(null),
    send: async () => {
      const text = edit?.text.trim()
      if (text && text !== edit?.before) {
        unsent.current = null
        if (!(await useAppStore.getState().editAndResend(message.id, text))) {
          unsent.current ??= edit
          return
        }
      }
      change(null)
    },
  }
}
