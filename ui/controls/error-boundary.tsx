import './error-boundary.css'
import { TriangleAlert } from 'lucide-react'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { useTranslation } from '../i18n'

interface Props {
  fallback?: ReactNode | ((error: unknown, retry: () => void) => ReactNode)
  children: ReactNode
}

/** Keeps a part that can't be drawn from taking the page with it. */
export class ErrorBoundary extends Component<Props, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {}

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[ErrorBoundary]', error, componentStack)
  }

  private retry = () => this.setState({ failure: undefined })

  override render() {
    const { fallback = <FailureNotice />, children } = this.props
    const { failure } = this.state
    if (!failure) return children
    return typeof fallback === 'function' ? fallback(failure.error, this.retry) : fallback
  }
}

function FailureNotice() {
  const { t } = useTranslation()
  return (
    <p className="error-boundary">
      <TriangleAlert aria-hidden="true" />
      {t('app.errorBoundary.fallback')}
    </p>
  )
}
