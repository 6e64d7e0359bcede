import './composer-status-bar.css'
import { useAppStore } from '../../../store'
import { shownTeam } from '../../../store/agent/teams'
import { TeamChainStrip } from '../../teams/chain/team-chain-strip'
import { TeamBanner } from './team-banner'
import { TurnActivityLine } from './turn-activity-line'

/** What works in the session: its team with the tasks, and the turn. */
export function ComposerStatusBar({ onStop }: { onStop: () => void }) {
  const team = useAppStore(shownTeam)
  const isStreaming = useAppStore((state) => state.isStreaming)
  if (!team && !isStreaming) return null
  const tasks = team?.chain?.tasks ?? []
  return (
    <>
      <div className="composer-status">
        {team && <TeamBanner team={team} />}
        <TurnActivityLine onStop={onStop} />
      </div>
      {team && tasks.length > 0 && (
        <TeamChainStrip runtimeId={team.runtimeId} tasks={tasks} running />
      )}
    </>
  )
}
