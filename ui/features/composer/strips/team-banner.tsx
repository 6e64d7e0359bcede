import './team-banner.css'
import { LoaderCircle, Users } from 'lucide-react'
import type { TeamMember, TeamSnapshot } from '../../../../shared/types/teams'
import { StatusDot } from '../../../controls/status-dot'
import { useTranslation } from '../../../i18n'
import type { DotTone } from '../../../store/labels'

const TONES: Record<TeamMember['status'], DotTone> = {
  starting: 'warning',
  running: 'success',
  stopped: 'neutral',
  error: 'error',
}

/** Which team works in this session, and how each of its members does. */
export function TeamBanner({ team }: { team: TeamSnapshot }) {
  const { t } = useTranslation()
  const { squadName: name, state, members } = team
  const isStarting = state === 'starting'
  return (
    <div className="team-banner">
      <span role="status" className="truncate">
        {isStarting ? <LoaderCircle className="spinning" /> : <Users />}
        {t(isStarting ? 'team.active.bannerStarting' : 'team.active.bannerSelected', { name })}
      </span>
      <ul>
        {members.map((member) => (
          <Member key={member.name} member={member} />
        ))}
      </ul>
    </div>
  )
}

function Member({ member: { name, roleName, status } }: { member: TeamMember }) {
  const { t } = useTranslation()
  const label = t(`team.active.member.${status}`)
  const isNamedTwice = name.toLowerCase() === roleName.toLowerCase()
  return (
    <li title={label}>
      <StatusDot tone={TONES[status]} pulse={status === 'starting'} label={label} />
      <span className="truncate">{roleName || name}</span>
      {roleName && !isNamedTwice && <span className="mono muted truncate">{name}</span>}
    </li>
  )
}
