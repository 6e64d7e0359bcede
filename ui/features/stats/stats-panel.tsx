/*
 * Draws the usage statistics, with a choice of view and range on top and either figures with a
 * heatmap or a token chart with its legend below. useStats fetches the statistics once per mount,
 * and StatsPanel takes them as a prop. The chosen range selects a ready-made summary and,
 * separately, the tail of the day list, so switching ranges needs no new request.
 */
import './stats.css'
import { useEffect, useMemo, useState } from 'react'
import type {
  ActivityRangeKey,
  ActivityRangeSummary,
  ActivityStats,
} from '../../../shared/types/sessions'
import { type TextKey, useTranslation } from '../../i18n'
import { formatCompact, formatHour } from './figures'
import { Heatmap } from './heatmap'
import { colorModels, ModelLegend, modelLabel } from './model-legend'
import { TokenChart } from './token-chart'

/**
 * The keys are also numbers of days: StatsPanel converts them to cut the day list.
 */
const RANGES: [ActivityRangeKey, TextKey][] = [
  ['365', 'stats.ranges.oneYear'],
  ['180', 'stats.ranges.sixMonths'],
  ['90', 'stats.ranges.threeMonths'],
  ['30', 'stats.ranges.thirtyDays'],
  ['7', 'stats.ranges.sevenDays'],
]
const TABS = { overview: 'stats.tabs.overview', models: 'stats.tabs.models' } as const
const NOTHING = '—'

/** How much the user has worked with the agents; nothing at all before the first message. */
export function StatsPanel({ stats }: { stats: ActivityStats }) {
  const { t, language } = useTranslation()
  const [tab, setTab] = useState<keyof typeof TABS>('overview')
  const [range, setRange] = useState<ActivityRangeKey>('365')
  // A negative start counts from the end, so the days have to run from oldest to newest, one entry
  // a day. For '30' the last 30 remain, and a shorter list stays whole.
  const days = useMemo(() => stats.days.slice(-Number(range)), [stats, range])
  const summary = stats.ranges[range]
  // Ranks belong to a range, so a model can change colour when the range changes. Chart and legend
  // get this one map and agree with each other.
  const colors = useMemo(() => colorModels(summary.models), [summary])
  // Stands after the hooks, which React needs to run in the same order on every render. The
  // longest range decides, so a quiet week alone doesn't hide the panel.
  if (stats.ranges['365'].messages === 0) return null

  return (
    <section className="card stats">
      <header className="stats-header">
        <div>
          {Object.entries(TABS).map(([name, label]) => (
            <button
              key={name}
              type="button"
              className="quiet"
              aria-pressed={name === tab}
              onClick={() => setTab(name as keyof typeof TABS)}
            >
              {capitalised(t(label), language)}
            </button>
          ))}
        </div>
        <div>
          {RANGES.map(([key, label]) => (
            <button
              key={key}
              type="button"
              className="quiet"
              aria-pressed={key === range}
              onClick={() => setRange(key)}
            >
              {t(label)}
            </button>
          ))}
        </div>
      </header>
      {tab === 'overview' ? (
        <>
          <Overview summary={summary} />
          <Heatmap days={days} />
        </>
      ) : (
        <>
          <TokenChart days={days} colors={colors} />
          <hr />
          <ModelLegend models={summary.models} colors={colors} />
        </>
      )}
    </section>
  )
}

/**
 * Null until the answer is there, and it stays null when the request fails, as the rejection
 * handler does nothing.
 */
export function useStats(): ActivityStats | null {
  const [stats, setStats] = useState<ActivityStats | null>(null)
  useEffect(() => {
    // Cleared on unmount, so an answer that arrives later sets no state.
    let isShown = true
    window.vellDesktop.activity.getStats().then(
      (answer) => isShown && setStats(answer),
      () => {},
    )
    return () => {
      isShown = false
    }
  }, [])
  return stats
}

function Overview({ summary }: { summary: ActivityRangeSummary }) {
  const { t, language } = useTranslation()
  // The favourite model is simply the first one, which relies on models being sorted by use. An
  // empty list shows the dash.
  const { sessions, messages, totalTokens, activeDays, peakHour, models } = summary
  // Puts in the separators of the language, as in 12,345 for English; token totals are shortened
  // by formatCompact instead.
  const grouped = new Intl.NumberFormat(language)
  const days = (count: number) => t('stats.overview.streakDays', { count })
  // Compared with null because hour 0, midnight, is a real peak hour and would fail a check for
  // truth.
  const hour = peakHour === null ? NOTHING : formatHour(peakHour, language)
  return (
    <dl className="stats-cards">
      <StatCard label={t('stats.overview.sessionsLabel')} value={grouped.format(sessions)} />
      <StatCard label={t('stats.overview.messagesLabel')} value={grouped.format(messages)} />
      <StatCard label={t('stats.overview.totalTokensLabel')} value={formatCompact(totalTokens)} />
      <StatCard label={t('stats.overview.activeDaysLabel')} value={grouped.format(activeDays)} />
      <StatCard
        label={t('stats.overview.currentStreakLabel')}
        value={days(summary.currentStreak)}
      />
      <StatCard
        label={t('stats.overview.longestStreakLabel')}
        value={days(summary.longestStreak)}
      />
      <StatCard label={t('stats.overview.peakHourLabel')} value={hour} />
      <StatCard
        label={t('stats.overview.favoriteModelLabel')}
        value={models[0] ? modelLabel(models[0]) : NOTHING}
      />
    </dl>
  )
}

/**
 * The title repeats the value, so the full text can still be read where the card cuts it off.
 */
function StatCard({ label, value }: { label: string; value: string }) {
  return (
    <div className="stats-card">
      <dt>{label}</dt>
      <dd className="truncate" title={value}>
        {value}
      </dd>
    </div>
  )
}

/**
 * The language matters for some letters: in Turkish, i becomes İ. An empty text stays empty.
 */
const capitalised = (text: string, language: string): string =>
  text.slice(0, 1).toLocaleUpperCase(language) + text.slice(1)
