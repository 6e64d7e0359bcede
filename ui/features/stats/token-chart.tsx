/*
 * Draws tokens over time as bars scaled to the tallest one, between a value axis and a row of
 * dates. bucketTokens groups the days into bars, barHeight sizes each bar, and Segments divides it
 * among the models of the colour map.
 */
import { useMemo } from 'react'
import type { ActivityDay } from '../../../shared/types/sessions'
import { useTranslation } from '../../i18n'
import { bucketTokens, formatCompact, type TokenBucket } from './figures'
import type { ModelColors } from './model-legend'

/**
 * Parts of the tallest bar, from the top of the axis down: a maximum of 200,000 gives 200.0k,
 * 150.0k, 100.0k, 50.0k and 0.
 */
const TICKS = [1, 0.75, 0.5, 0.25, 0]
/**
 * 26 bars label every ceil(26 / 6) = 5th one, at index 0, 5, 10, 15, 20 and 25, which makes six.
 */
const MAX_LABELS = 6
/**
 * In percent of the plot. A bar of 1 token beside one of 1000 would be 0.1% high and hardly
 * visible.
 */
const LOWEST_BAR = 2

/** The tokens of a range over time, stacked by model. */
export function TokenChart({ days, colors }: { days: ActivityDay[]; colors: ModelColors }) {
  const { t, language } = useTranslation()
  const buckets = useMemo(() => bucketTokens(days, language), [days, language])
  // Also keeps Math.max below from running on no values, which would give -Infinity.
  if (buckets.length === 0) {
    return <p className="token-chart-empty muted">{t('stats.tokenChart.empty')}</p>
  }

  const max = Math.max(...buckets.map(({ total }) => total))
  const labelEvery = Math.ceil(buckets.length / MAX_LABELS)
  return (
    <div className="token-chart">
      <div className="token-axis">
        {TICKS.map((part) => (
          <span key={part}>{formatCompact(Math.round(max * part))}</span>
        ))}
      </div>
      <div className="token-plot">
        {buckets.map((bucket, index) => (
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: bars don't move
            key={index}
            className="token-bar"
            style={{ height: `${barHeight(bucket.total, max)}%` }}
            title={t('stats.tokenChart.barTooltip', {
              label: bucket.label,
              tokens: formatCompact(bucket.total),
            })}
          >
            <Segments bucket={bucket} colors={colors} />
          </div>
        ))}
      </div>
      <div className="token-dates">
        {buckets.map(({ label }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: bars don't move
          <span key={index}>{index % labelEvery === 0 && label}</span>
        ))}
      </div>
    </div>
  )
}

function barHeight(total: number, max: number): number {
  return total > 0 ? Math.max(LOWEST_BAR, (total / max) * 100) : 0
}

function Segments({ bucket, colors }: { bucket: TokenBucket; colors: ModelColors }) {
  // Keeps the division below from having a total of zero.
  if (bucket.total <= 0) return null
  // Walks the colour map, not the bucket, so each bar stacks its models in the same order. Tokens
  // of a model without a colour count towards the total but get no segment.
  return [...colors].map(([model, background]) => {
    const tokens = bucket.byModel.get(model) ?? 0
    if (tokens <= 0) return null
    return <span key={model} style={{ background, height: `${(tokens / bucket.total) * 100}%` }} />
  })
}
