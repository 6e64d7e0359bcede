import './error-boundary.css'
import { TriangleAlert } from 'lucide-react'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { useTranslation } from '../i18n'

interface Props {
  fallback?: ReactNode
  children: ReactNode
}

/** Keeps a part that can't be drawn from taking the page with it. */
export class ErrorBoundary extends Component<Props, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[ErrorBoundary]', error, componentStack)
  }

  override render() {
    const { fallback = <FailureNotice />, children } = this.props
    return this.state.hasFailed ? fallback : children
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
