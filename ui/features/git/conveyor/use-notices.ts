import { useCallback, useEffect, useState } from 'react'

const SUCCESS_NOTICE_TIMEOUT_MS = 5000
const ERROR_NOTICE_TIMEOUT_MS = 10_000

export interface Feedback {
  message: string
  link: string | null
}

/** One line about how the last action went; it leaves by itself, unless it holds a link. */
export function useNotices(statusError: string | null, dismissStatusError: () => void) {
  const [actionError, setActionError] = useState<string | null>(null)
  const [feedback, setFeedback] = useState<Feedback | null>(null)
  const error = actionError ?? statusError

  const dismiss = useCallback(() => {
    setActionError(null)
    setFeedback(null)
    dismissStatusError()
  }, [dismissStatusError])

  useEffect(() => {
    if (error === null) return
    const timer = setTimeout(dismiss, ERROR_NOTICE_TIMEOUT_MS)
    return () => clearTimeout(timer)
  }, [error, dismiss])
  useEffect(() => {
    if (!feedback || feedback.link !== null) return
    const timer = setTimeout(() => setFeedback(null), SUCCESS_NOTICE_TIMEOUT_MS)
    return () => clearTimeout(timer)
  }, [feedback])

  return { error, feedback: error === null ? feedback : null, setActionError, setFeedback, dismiss }
}
