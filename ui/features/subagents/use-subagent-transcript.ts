import { useRef, useState } from 'react'
import type {
  SubagentTask,
  TranscriptFetchResult,
  TranscriptRef,
} from '../../../shared/types/workflows'
import { useRepeatedRead } from '../../controls/use-repeated-read'
import {
  initialTranscriptState,
  reduceTranscript,
  type TranscriptView,
  transcriptPollMs,
  transcriptStatusUpdate,
} from '../../model/tasks/transcript'
import { useAppStore } from '../../store'
import { useChatVisible } from '../../store/views/visibility'

async function fetchTranscript(ref: TranscriptRef, cursor: number): Promise<TranscriptFetchResult> {
  const runtimeId = useAppStore.getState().activeSessionRuntimeId
  if (!runtimeId) return { kind: 'error', code: 'unavailable' }
  return window.vellDesktop.subagents
    .getTranscript(runtimeId, ref, cursor)
    .catch(() => ({ kind: 'error', code: 'failed' }))
}

/** Follows one transcript while the chat is seen. Another row or reference needs a new `key`. */
export function useSubagentTranscript({ id, status, transcriptRef }: SubagentTask): TranscriptView {
  const running = status === 'running'
  const isVisible = useChatVisible()
  const [ref] = useState(transcriptRef)
  const initial = initialTranscriptState(ref, running)
  const isFetched = initial.view.kind === 'loading'
  const state = useRef(initial)
  const [view, setView] = useState(initial.view)
  const fetchesAfterEnd = useRef(0)

  useRepeatedRead(
    async (isCurrent) => {
      const result = await fetchTranscript(ref, state.current.cursor)
      // Asked for before the row ended, it could say that it still runs.
      if (!isCurrent()) return null
      const shown = state.current.view
      state.current = reduceTranscript(state.current, result, running)
      if (state.current.view !== shown) setView(state.current.view)
      const reported = transcriptStatusUpdate(ref, result)
      if (reported) useAppStore.getState().setSubagentTaskStatus(id, reported)
      fetchesAfterEnd.current = running ? 0 : fetchesAfterEnd.current + 1
      return transcriptPollMs(ref, running, state.current, fetchesAfterEnd.current)
    },
    isFetched && isVisible,
    String(running),
  )

  return isFetched ? view : initial.view
}
