import '../../controls/page.css'
import './diagnostics.css'
import { LoaderCircle, RefreshCw, Stethoscope, TriangleAlert } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import type { DiagnosticsReport } from '../../../shared/types/extensions'
import { CopyButton } from '../../controls/copy-button'
import { IconButton } from '../../controls/icon-button'
import { formatIpcError } from '../../failures'
import { useTranslation } from '../../i18n'
import { ReportSections } from './report-sections'

/** A failed refresh keeps the older report to copy. */
function useReport() {
  const [report, setReport] = useState<DiagnosticsReport | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [isLoading, setLoading] = useState(true)
  const load = useCallback(async () => {
    setLoading(true)
    try {
      setReport(await window.vellDesktop.diagnostics.get())
      setError(null)
    } catch (reason) {
      setError(formatIpcError(reason))
    } finally {
      setLoading(false)
    }
  }, [])
  useEffect(() => {
    void load()
  }, [load])
  return { report, error, isLoading, load }
}

export function DiagnosticsPanel() {
  const { t } = useTranslation()
  const { report, error, isLoading, load } = useReport()
  return (
    <section className="page diagnostics" aria-label={t('diagnostics.title')}>
      <header className="page-heading">
        <Stethoscope />
        <h1>{t('diagnostics.title')}</h1>
        <span className="diagnostics-actions">
          {report && <CopyButton text={() => JSON.stringify(report, null, 2)} />}
          <IconButton
            title={t('common.refresh')}
            label={t('diagnostics.refreshAriaLabel')}
            disabled={isLoading}
            onClick={load}
          >
            <RefreshCw />
          </IconButton>
        </span>
      </header>
      {isLoading && !report ? (
        <LoaderCircle className="spinning diagnostics-loading" />
      ) : error ? (
        <div role="alert" className="notice error diagnostics-failure">
          <TriangleAlert />
          <strong>{t('diagnostics.loadErrorTitle')}</strong>
          <span>{error}</span>
          <button type="button" onClick={load}>
            {t('common.retry')}
          </button>
        </div>
      ) : (
        report && <ReportSections report={report} />
      )}
    </section>
  )
}
