import './chat-tool-rail.css'
import {
  Bot,
  ClipboardCheck,
  FileDiff,
  FolderTree,
  ListChecks,
  LoaderCircle,
  SquareTerminal,
} from 'lucide-react'
import type { ReactNode } from 'react'
import { useTitleWithShortcut } from '../commands/shortcut-title'
import { IconButton } from '../controls/icon-button'
import { useTranslation } from '../i18n'
import { countRunningSubagentTasks } from '../model/tasks/tasks'
import { isTeamBusy } from '../model/tasks/team-busy'
import { useAppStore } from '../store'
import { shownTeam } from '../store/agent/teams'
import type { ChatSidePanel } from '../store/views/views'

/** Opens and closes the panels around the conversation. */
export function ChatToolRail() {
  const { t } = useTranslation()
  const reviewOpen = useAppStore((state) => state.reviewOpen)
  const terminalOpen = useAppStore((state) => state.terminalOpen)
  const teamTasksOpen = useAppStore((state) => state.teamTasksOpen)
  const toggleReview = useAppStore((state) => state.toggleReview)
  const toggleTerminal = useAppStore((state) => state.toggleTerminal)
  const toggleTeamTasks = useAppStore((state) => state.toggleTeamTasks)
  const running = useAppStore((state) => countRunningSubagentTasks(state.subagentTasks))
  const isTeamWorking = useAppStore((state) => isTeamBusy(shownTeam(state)))
  const diffTitle = useTitleWithShortcut(t('chat.toolbar.diffViewer'), 'diff')

  return (
    <div className="tool-rail" role="toolbar" aria-orientation="vertical">
      <RailButton
        icon={<ClipboardCheck />}
        title={t('chat.toolbar.reviewPanel')}
        isActive={reviewOpen}
        onClick={toggleReview}
      />
      <SidePanelButton panel="files" icon={<FolderTree />} title={t('chat.toolbar.fileTree')} />
      <SidePanelButton panel="diff" icon={<FileDiff />} title={diffTitle} />
      <SidePanelButton
        panel="tasks"
        icon={<Bot />}
        title={t('chat.toolbar.subagents')}
        badge={running}
        badgeLabel={t('chat.toolbar.subagentsRunning', { count: running })}
      />
      <RailButton
        icon={<SquareTerminal />}
        title={t('chat.toolbar.terminal')}
        isActive={terminalOpen}
        onClick={toggleTerminal}
      />
      <RailButton
        icon={isTeamWorking ? <LoaderCircle className="spinning" /> : <ListChecks />}
        title={t('chat.toolbar.teamTasks')}
        isActive={teamTasksOpen}
        onClick={() => void toggleTeamTasks()}
      />
    </div>
  )
}

interface RailButtonProps {
  icon: ReactNode
  title: string
  badge?: number
  badgeLabel?: string
}

/** The chat has one side panel; each of these takes the place of the other. */
function SidePanelButton({
  panel,
  ...button
}: { panel: ChatSidePanel & ('files' | 'diff' | 'tasks') } & RailButtonProps) {
  const isActive = useAppStore((state) => state.chatSidePanel === panel)
  const setChatSidePanel = useAppStore((state) => state.setChatSidePanel)
  return (
    <RailButton
      {...button}
      isActive={isActive}
      onClick={() => void setChatSidePanel(isActive ? null : panel)}
    />
  )
}

function RailButton({
  icon,
  title,
  badge = 0,
  badgeLabel,
  isActive,
  onClick,
}: RailButtonProps & { isActive: boolean; onClick: () => void }) {
  return (
    <IconButton
      className="tool-rail-button"
      title={title}
      label={badge > 0 ? badgeLabel : title}
      aria-pressed={isActive}
      onClick={onClick}
    >
      {icon}
      {badge > 0 && <span className="tool-rail-badge">{badge}</span>}
    </IconButton>
  )
}
