import { t } from '../../../shared/i18n'
import { tasksWith } from '../../../shared/teams/task-status'
import { cutText } from '../../../shared/text/cut-text'
import type { TeamSnapshot } from '../../../shared/types/teams'

const MAX_LINE_LENGTH = 300

/** Task files come from agents: what they say stays on its line. */
const oneLine = (text: string) => cutText(text.replace(/\s+/g, ' '), MAX_LINE_LENGTH)

/** What the leader is asked once the team has fallen quiet. */
export function summaryPrompt({ members, chain }: Pick<TeamSnapshot, 'members' | 'chain'>): string {
  const stopped = tasksWith(members, chain?.tasks).filter(({ status }) => status === 'stopped')
  if (stopped.length === 0) return t('team.active.autoSummaryPrompt')
  const tasks = stopped.map(({ id, owner, subject }) => oneLine(`- ${owner}: #${id} ${subject}`))
  const told = t('team.active.stoppedTasksPrompt', { tasks: tasks.join('\n') })
  // The inbox closes with the last teammate.
  const hasInbox = members.some(({ status }) => status === 'running')
  return hasInbox ? `${told}\n\n${t('team.active.otherReportsPrompt')}` : told
}
