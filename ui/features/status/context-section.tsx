/*
 * Shows how full the context of the session is, with its messages, cost and tokens, and a button
 * that compacts it. All values come from the store, and without session stats the whole section is
 * left out.
 */
import { Layers, LoaderCircle, Shrink } from 'lucide-react'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { thousands, usagePercent, usageTone } from './figures'
import { StatusRow, StatusSection } from './status-section'

export function ContextSection() {
  const { t } = useTranslation()
  const stats = useAppStore((state) => state.sessionStats)
  // The comparison turns a missing session into false, so the button's disabled state is a plain
  // boolean.
  const isCompacting = useAppStore((state) => state.sessionState?.isCompacting === true)
  const compactContext = useAppStore((state) => state.compactContext)
  if (!stats) return null
  const { contextUsage: usage, tokens, cost, totalMessages } = stats
  // One number sets the colour, the width and the text of the meter, so the three agree. It is
  // worked out before usage is checked, so usagePercent is also called without one.
  const percent = usagePercent(usage)
  // Missing figures count as 0. The cost keeps four decimals because small sums would vanish with
  // two: 0.00123 shows as $0.0012. The button is disabled during compaction, which keeps a click
  // from starting a second run.
  return (
    <StatusSection title={t('status.contextSection.title')} icon={<Layers />}>
      {usage && (
        <>
          <StatusRow
            label={t('status.row.window')}
            value={`${thousands(usage.tokens ?? 0)} / ${thousands(usage.contextWindow)}`}
          />
          <StatusRow
            label={t('status.row.usage')}
            value={
              <span className="status-usage">
                <span className={`status-meter status-meter-${usageTone(percent)}`}>
                  <span style={{ width: `${percent}%` }} />
                </span>
                {percent}%
              </span>
            }
          />
        </>
      )}
      <StatusRow label={t('status.row.messages')} value={String(totalMessages ?? 0)} />
      <StatusRow label={t('status.row.cost')} value={`$${(cost ?? 0).toFixed(4)}`} />
      <StatusRow
        label={t('status.row.tokens')}
        value={thousands((tokens?.input ?? 0) + (tokens?.output ?? 0), 1)}
      />
      <button
        type="button"
        title={t('status.compactButton.title')}
        disabled={isCompacting}
        onClick={() => void compactContext()}
      >
        {isCompacting ? <LoaderCircle className="spinning" /> : <Shrink />}
        {t(isCompacting ? 'status.compactButton.compacting' : 'status.compactButton.compact')}
      </button>
    </StatusSection>
  )
}
