/*
 * Asks for a commit message for the changes of a draft and puts it into the draft if nothing has
 * changed meanwhile. The answer is also stored in the caller's ref together with its scope, so
 * that it can be recognised when a dialog is opened for the same changes.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { CommitMessageSuggestion } from '../../../../shared/types/git'
import { type CommitDraft, requestedSelection } from './steps'

/** The last subject that was suggested, and for which changes. */
export interface SuggestedMessage {
  scope: string
  message: string
}

type Scope = Pick<CommitDraft, 'target' | 'paths' | 'newFiles'>

/**
 * Branch and message do not count. Missing paths become null, so a commit without a selection
 * differs from one with an empty list.
 */
export const commitScope = ({ target, paths, newFiles }: Scope): string =>
  JSON.stringify([target.workspaceId, target.folder, paths ?? null, newFiles])

/** Has the agent write the message of a commit, unless the user writes on meanwhile. */
export function useSuggestion(
  draft: CommitDraft,
  onChange: (draft: CommitDraft) => void,
  suggested: RefObject<SuggestedMessage | null>,
) {
  const [isGenerating, setGenerating] = useState(false)
  const [error, setError] = useState<CommitMessageSuggestion['error']>(null)
  // Holds the draft of the latest render, and null once the view is gone, which tells suggest to
  // drop its answer.
  const shown = useRef<CommitDraft | null>(draft)
  useLayoutEffect(() => {
    shown.current = draft
  })
  useEffect(
    () => () => {
      shown.current = null
    },
    [],
  )

  async function suggest(): Promise<void> {
    const { target, message } = draft
    const scope = commitScope(draft)
    setGenerating(true)
    setError(null)
    const answer = await window.vellDesktop.git
      .generateCommitMessage(target, {
        force: suggested.current?.scope === scope,
        ...requestedSelection(draft),
      })
      .catch(() => ({ message: null, error: 'generation-failed' as const }))
    const now = shown.current
    if (!now) return
    setGenerating(false)
    setError(answer.error)
    if (answer.error) return
    suggested.current = answer.message === null ? null : { scope, message: answer.message }
    // Compares with the draft at the time of asking: one letter typed or another file chosen
    // meanwhile keeps the user's text.
    const isUntouched = now.message === message && commitScope(now) === scope
    if (answer.message !== null && isUntouched) onChange({ ...now, message: answer.message })
  }

  return { isGenerating, error, suggest }
}
