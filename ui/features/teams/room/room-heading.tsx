import { useTranslation } from '../../../i18n'
import type { DashboardOption, DashboardRoom } from './model/shown-team'
import type { RoomModel } from './model/types'
import { StateDot } from './room-legend'

export interface RoomHeadingProps {
  room: DashboardRoom
  model: RoomModel
  title: string
  subtitle: string
  options: DashboardOption[]
  onSelect: (squadId: string | null) => void
}

export function RoomHeading(props: RoomHeadingProps) {
  const { room, model, title, subtitle, options, onSelect } = props
  const { t } = useTranslation()
  const { done, total } = model.progress
  const working = model.agents.filter(({ state }) => state === 'working').length
  return (
    <>
      <header className="room-heading">
        <div>
          <h1 title={title}>
            <span className="truncate">{title}</span>
            {room.option && !room.live && (
              <span className="badge">{t('team.dashboard.preview')}</span>
            )}
          </h1>
          <p className="muted small">{subtitle}</p>
        </div>
        <div className="room-figures">
          {options.length > 1 && (
            <label>
              {t('team.dashboard.teamPicker')}
              <select
                value={room.option?.id ?? ''}
                onChange={({ target }) => onSelect(target.value || null)}
              >
                {/* A running team shows as long as no other is chosen. */}
                {!options.some(({ live }) => live) && (
                  <option value="">{t('team.active.none')}</option>
                )}
                {options.map(({ id, name, live }) => (
                  <option key={id} value={id}>
                    {live ? t('team.dashboard.liveOption', { name }) : name}
                  </option>
                ))}
              </select>
            </label>
          )}
          <span>
            {t('team.dashboard.progress')}{' '}
            <strong>{total ? t('team.dashboard.stageProgress', { done, total }) : '—'}</strong>
          </span>
          <span>
            <StateDot state="working" />
            {t('team.dashboard.workingCount', { n: working })}
          </span>
          <span>
            <StateDot state="idle" />
            {t('team.dashboard.idleCount', { n: model.agents.length - working })}
          </span>
        </div>
      </header>
      {total > 0 && (
        <div
          role="progressbar"
          className="room-progress"
          aria-label={t('team.dashboard.progress')}
          aria-valuemin={0}
          aria-valuemax={total}
          aria-valuenow={done}
        >
          <div style={{ width: `${(100 * done) / total}%` }} />
        </div>
      )}
      <span className="visually-hidden" aria-live="polite">
        {model.progress.running
          ? t('team.dashboard.workingCount', { n: working })
          : t('team.dashboard.idleCount', { n: model.agents.length - working })}
      </span>
    </>
  )
}
