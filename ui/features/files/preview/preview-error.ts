/*
 * Shapes a failure for display: an Error brings its own formatted text, any other thrown value
 * only the generic kind named by the caller.
 */
import { formatIpcError } from '../../../failures'

type GenericKind = 'readFailed' | 'saveFailed'

export type PreviewLoadError =
  { kind: 'message'; text: string } | { kind: GenericKind | 'unsupportedFile' }

export function toPreviewLoadError(error: unknown, genericKind: GenericKind): PreviewLoadError {
  return error instanceof Error
    ? { kind: 'message', text: formatIpcError(error) }
    : { kind: genericKind }
}
