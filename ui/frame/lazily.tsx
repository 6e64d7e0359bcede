import './lazily.css'
import { type ComponentType, type ReactNode, useEffect, useReducer, useState } from 'react'
import { messageOf } from '../../shared/values'
import { ErrorBoundary } from '../controls/error-boundary'
import { useTranslation } from '../i18n'

interface Code<Props> {
  load: () => Promise<ComponentType<Props>>
  Loaded?: ComponentType<Props>
}

/**
 * A part of the page whose code loads when it is first shown. If that fails, or drawing it does,
 * the rest of the page lives on, and the user may try again.
 */
export function lazily<Props extends object>(load: Code<Props>['load']): ComponentType<Props> {
  const code: Code<Props> = { load }
  return (props) => (
    <PartBoundary>
      <Part code={code} props={props} />
    </PartBoundary>
  )
}

/** For what every start shows, so that its code is there at once. */
export const atOnce =
  (Shown: ComponentType): ComponentType =>
  () => (
    <PartBoundary>
      <Shown />
    </PartBoundary>
  )

export const PartBoundary = ({ children }: { children: ReactNode }) => (
  <ErrorBoundary fallback={(error, retry) => <PartFailure error={error} onRetry={retry} />}>
    {children}
  </ErrorBoundary>
)

/** React's own `lazy` remembers a failure, and holds back for 300 ms what came sooner. */
function Part<Props extends object>({ code, props }: { code: Code<Props>; props: Props }) {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const [failure, setFailure] = useState<{ error: unknown }>()
  useEffect(() => {
    if (code.Loaded) return
    code.load().then(
      (component) => {
        code.Loaded = component
        redraw()
      },
      (error: unknown) => setFailure({ error }),
    )
  }, [code])
  if (failure) throw failure.error
  return code.Loaded ? <code.Loaded {...props} /> : null
}

function PartFailure({ error, onRetry }: { error: unknown; onRetry: () => void }) {
  const { t } = useTranslation()
  return (
    <div role="alert" className="part-failure">
      <strong>{t('app.errorBoundary.fallback')}</strong>
      <span className="muted small">{messageOf(error)}</span>
      <button type="button" onClick={onRetry}>
        {t('common.retry')}
      </button>
    </div>
  )
}
