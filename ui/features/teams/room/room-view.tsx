/*
 * Puts the whole room on the page from one model built out of members and tasks. The canvas and
 * the list of stages get the same agents and the same onOpenMember, so a pick in either ends in
 * the same place.
 */
import './room.css'
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from '../../../i18n'
import { buildRoom, handoffBetween } from './model/room-model'
import type { RoomAgent } from './model/types'
import { RoomCanvas } from './room-canvas'
import { RoomHeading, type RoomHeadingProps } from './room-heading'
import { RoomLegend } from './room-legend'
import { RoomStages } from './room-stages'

const prefersReducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches

/**
 * The model is left out because RoomView builds it; the other heading props pass straight through.
 */
interface RoomViewProps extends Omit<RoomHeadingProps, 'model'> {
  /** What the user has to know about the running team. */
  notes: ReactNode
  onOpenMember: (agent: RoomAgent) => void
}

export function RoomView({ room, notes, onOpenMember, ...heading }: RoomViewProps) {
  const { t } = useTranslation()
  const { members, tasks } = room
  // Read once, on mount: a later change of the system setting has no effect until the view mounts
  // again.
  const [reducedMotion] = useState(prefersReducedMotion)
  const model = useMemo(() => buildRoom(members, tasks), [members, tasks])
  const { agents, progress, standing } = model
  // Agents come from the memoised model, so this runs again only when members or tasks are new
  // arrays.
  const handoff = useMemo(() => handoffBetween(agents, tasks), [agents, tasks])
  return (
    <div className="team-dashboard">
      <RoomHeading room={room} model={model} {...heading} />
      {notes}
      <RoomCanvas
        agents={agents}
        progress={progress}
        handoff={handoff}
        reducedMotion={reducedMotion}
        onPick={onOpenMember}
      />
      <div className="room-below">
        <RoomLegend />
        {standing > 0 && (
          <span className="muted small">{t('team.dashboard.unseated', { n: standing })}</span>
        )}
      </div>
      <RoomStages room={room} agents={agents} onOpenMember={onOpenMember} />
    </div>
  )
}
