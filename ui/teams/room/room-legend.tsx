import { useTranslation } from '../../i18n'
import type { RoomAgentState } from './model/types'

const STATES: [RoomAgentState, color: string][] = [
  ['working', 'success'],
  ['idle', 'dim'],
  ['done', 'accent-fg'],
  ['waiting', 'warning'],
  ['error', 'error'],
  ['stopped', 'faint'],
]

export const StateDot = ({ color }: { color: string }) => (
  <span className="room-dot" style={{ background: `var(--color-${color})` }} />
)

export function RoomLegend() {
  const { t } = useTranslation()
  return (
    <ul className="room-legend">
      {STATES.map(([state, color]) => (
        <li key={state}>
          <StateDot color={color} />
          {t(`team.dashboard.state.${state}`)}
        </li>
      ))}
    </ul>
  )
}
