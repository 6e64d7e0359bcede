import { useCallback, useEffect } from 'react'
import { dropOutcome, progressByFolder } from './progress'

const SUCCESS_NOTICE_TIMEOUT_MS = 5000
const ERROR_NOTICE_TIMEOUT_MS = 10_000

/**
 * One line about how the last action in a folder went. It leaves by itself after it has been shown
 * for a while, unless it holds a link or tells of a failure that the user has missed.
 */
export function useNotices(
  folder: string,
  isVisible: boolean,
  statusError: string | null,
  dismissStatusError: () => void,
) {
  const { error: actionError, feedback, wasMissed } = progressByFolder.useValue(folder) ?? {}
  const error = actionError ?? statusError

  const dismiss = useCallback(() => {
    dropOutcome(folder)
    dismissStatusError()
  }, [folder, dismissStatusError])

  const isErrorPassing = isVisible && !(wasMissed && actionError)
  useEffect(() => {
    if (error === null || !isErrorPassing) return
    const timer = setTimeout(dismiss, ERROR_NOTICE_TIMEOUT_MS)
    return () => clearTimeout(timer)
  }, [error, isErrorPassing, dismiss])
  useEffect(() => {
    if (!feedback || feedback.link !== null || !isVisible) return
    const timer = setTimeout(() => dropOutcome(folder), SUCCESS_NOTICE_TIMEOUT_MS)
    return () => clearTimeout(timer)
  }, [feedback, folder, isVisible])

  return { error, feedback: error === null ? feedback : undefined, dismiss }
}
