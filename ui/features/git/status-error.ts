import { useCallback, useReducer } from 'react'

interface StatusError {
  message: string
  dismissed: boolean
}

type StatusErrorAction =
  { type: 'failed'; message: string } | { type: 'succeeded' } | { type: 'dismissed' }

/** What the user has dismissed stays hidden for as long as only that repeats. */
export function gitStatusErrorReducer(
  error: StatusError | null,
  action: StatusErrorAction,
): StatusError | null {
  if (action.type === 'succeeded') return null
  if (action.type === 'dismissed') return error && { ...error, dismissed: true }
  return error?.message === action.message ? error : { message: action.message, dismissed: false }
}

/** Why the state of a repository, which is read again and again, is not known. */
export function useStatusError() {
  const [error, tellError] = useReducer(gitStatusErrorReducer, null)
  const dismissError = useCallback(() => tellError({ type: 'dismissed' }), [])
  return { statusError: error && !error.dismissed ? error.message : null, tellError, dismissError }
}
