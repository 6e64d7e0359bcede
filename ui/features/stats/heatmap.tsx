import { useMemo } from 'react'
import type { ActivityDay } from '../../../shared/types/sessions'
import { useTranslation } from '../../i18n'
import { buildWeeks, intensityLevel } from './figures'

/** A column a week, a row a weekday, a shade for how much was going on. */
export function Heatmap({ days }: { days: ActivityDay[] }) {
  const { t } = useTranslation()
  const [weeks, max] = useMemo(() => {
    const cells = days.map(({ date, messages }) => ({ date, count: messages }))
    return [buildWeeks(cells), Math.max(0, ...cells.map(({ count }) => count))]
  }, [days])
  return (
    <div key={weeks.length} ref={showNewest} className="heatmap">
      {weeks.map((week, column) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: weeks don't move
        <div key={column} className="heatmap-week">
          {week.map((day, row) =>
            day ? (
              <span
                key={day.date}
                className={`heatmap-day heatmap-${intensityLevel(day.count, max)}`}
                title={t('stats.heatmap.dayTooltip', { ...day })}
              />
            ) : (
              // biome-ignore lint/suspicious/noArrayIndexKey: it only holds a place
              <span key={row} className="heatmap-day" />
            ),
          )}
        </div>
      ))}
    </div>
  )
}

function showNewest(scroller: HTMLElement | null): void {
  if (scroller) scroller.scrollLeft = scroller.scrollWidth
}
