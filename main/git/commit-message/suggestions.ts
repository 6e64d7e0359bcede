import { realpath } from 'node:fs/promises'
import type { CommitMessageRequest, CommitMessageSuggestion } from '../../../shared/types/git'
import { endsWithApp } from '../../base/lifetime'
import { readCommitDiff } from '../commit-diff'
import { CommitMessageGenerationError } from './failure'

type Generate = (diff: string, signal: AbortSignal) => Promise<string>

interface Suggestion {
  /** The latest request that it serves. */
  asked: number
  fingerprint: string
  subject: Promise<string>
  stop: AbortController
  isSettled: boolean
}

/** One suggested subject a folder, for as long as its changes stay the same. */
export class CommitMessageSuggestions {
  private readonly byFolder = new Map<string, Suggestion>()
  private asked = 0

  /** With `force` a finished suggestion is made anew; one under way is joined in any case. */
  async suggest(
    cwd: string,
    generate: Generate,
    { force, ...selection }: CommitMessageRequest,
  ): Promise<CommitMessageSuggestion> {
    const asked = ++this.asked
    const folder = await realpath(cwd)
    const snapshot = await readCommitDiff(folder, selection)
    if (!snapshot) return { message: null, error: null }
    const { fingerprint, diff } = snapshot
    let known = this.byFolder.get(folder)
    const isOutdated = !known || known.fingerprint !== fingerprint || (force && known.isSettled)
    // Reading a large diff takes a while: a later request may have been faster.
    if (!known || (isOutdated && asked > known.asked)) {
      known?.stop.abort()
      known = this.start(folder, fingerprint, (signal) => generate(diff, signal))
    }
    known.asked = Math.max(known.asked, asked)
    try {
      return { message: await known.subject, error: null }
    } catch (error) {
      const isKnown = error instanceof CommitMessageGenerationError
      return { message: null, error: isKnown ? error.code : 'generation-failed' }
    }
  }

  private start(
    folder: string,
    fingerprint: string,
    generate: (signal: AbortSignal) => Promise<string>,
  ): Suggestion {
    const stop = new AbortController()
    const subject = generate(stop.signal)
    const suggestion: Suggestion = { asked: 0, fingerprint, subject, stop, isSettled: false }
    this.byFolder.set(folder, suggestion)
    const ended = endsWithApp('commit message', () => {
      stop.abort()
      return subject.catch(() => {})
    })
    subject
      .catch(() => {
        if (this.byFolder.get(folder) === suggestion) this.byFolder.delete(folder)
      })
      .finally(() => {
        suggestion.isSettled = true
        ended()
      })
    return suggestion
  }
}
