import { useTranslation } from '../../../i18n'
import type { RoomAgentState } from './model/types'
import { STATE_COLORS } from './room-theme'

const STATES = Object.keys(STATE_COLORS) as RoomAgentState[]

export const StateDot = ({ state }: { state: RoomAgentState }) => (
  <span className="room-dot" style={{ background: `var(--color-${STATE_COLORS[state]})` }} />
)

export function RoomLegend() {
  const { t } = useTranslation()
  return (
    <ul className="room-legend">
      {STATES.map((state) => (
        <li key={state}>
          <StateDot state={state} />
          {t(`team.dashboard.state.${state}`)}
        </li>
      ))}
    </ul>
  )
}
