import { useEffect, useRef, useState } from 'react'
import type {
  SubagentTask,
  TranscriptFetchResult,
  TranscriptRef,
} from '../../../shared/types/workflows'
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
  const underWay = useRef<Promise<unknown>>(null)

  useEffect(() => {
    if (!isFetched || !isVisible) return
    let isOver = false
    let timer: ReturnType<typeof setTimeout> | undefined
    let fetches = 0
    async function poll(): Promise<void> {
      // One may be left from before the row ended or the chat was hidden.
      await underWay.current
      if (isOver) return
      const answer = fetchTranscript(ref, state.current.cursor)
      underWay.current = answer
      const result = await answer
      if (isOver) return
      const shown = state.current.view
      state.current = reduceTranscript(state.current, result, running)
      if (state.current.view !== shown) setView(state.current.view)
      const reported = transcriptStatusUpdate(ref, result)
      if (reported) useAppStore.getState().setSubagentTaskStatus(id, reported)
      const delay = transcriptPollMs(ref, running, state.current, ++fetches)
      if (delay !== null) timer = setTimeout(poll, delay)
    }
    void poll()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [id, ref, running, isFetched, isVisible])

  return isFetched ? view : initial.view
}
