import './lazily.css'
import { type ComponentType, type ReactNode, useEffect, useReducer, useState } from 'react'
import { messageOf } from '../../shared/values'
import { useTranslation } from '../i18n'
import { ErrorBoundary } from './error-boundary'

interface Code<Props> {
  load: () => Promise<ComponentType<Props>>
  Loaded?: ComponentType<Props>
}

interface FailureProps {
  error: unknown
  onRetry: () => void
}

interface Instead {
  /** Shown until the code is there. */
  Loading?: ComponentType
  Failure?: ComponentType<FailureProps>
}

/**
 * A part of the page whose code loads when it is first shown. If that fails, or drawing it does,
 * the rest of the page lives on, and the user may try again.
 */
export function lazily<Props extends object>(
  load: Code<Props>['load'],
  { Loading, Failure }: Instead = {},
): ComponentType<Props> {
  const code: Code<Props> = { load }
  return (props) => (
    <PartBoundary Failure={Failure}>
      <Part code={code} props={props} Loading={Loading} />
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

export const PartBoundary = ({
  Failure = PartFailure,
  children,
}: {
  Failure?: Instead['Failure'] | undefined
  children: ReactNode
}) => (
  <ErrorBoundary fallback={(error, retry) => <Failure error={error} onRetry={retry} />}>
    {children}
  </ErrorBoundary>
)

/** React's own `lazy` remembers a failure, and holds back for 300 ms what came sooner. */
function Part<Props extends object>({
  code,
  props,
  Loading,
}: {
  code: Code<Props>
  props: Props
  Loading: Instead['Loading'] | undefined
}) {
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
  if (code.Loaded) return <code.Loaded {...props} />
  return Loading ? <Loading /> : null
}

function PartFailure({ error, onRetry }: FailureProps) {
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
