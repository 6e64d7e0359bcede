import type { TeamSnapshot } from '../../../../shared/types/teams'
import { t } from '../../../i18n'
import { noteOwnWords } from '../../../model/prompts/own-words'
import { useAppStore } from '../../../store'
import { resolveTeamAssignment, runningTeammates } from './team-assignment'

/** Has the leader share the task out, or give it whole to the teammate that was chosen for it. */
export async function handToTeam(text: string, team: TeamSnapshot): Promise<void> {
  const { composerAssignee, setComposerAssignee, sendPrompt } = useAppStore.getState()
  const assignment = resolveTeamAssignment(text, composerAssignee, runningTeammates(team))
  setComposerAssignee(null)
  const prompt = assignment
    ? t('team.active.assignPrompt', {
        task: assignment.task,
        role: assignment.roleName,
        owner: assignment.owner,
      })
    : t('team.active.decomposePrompt', { task: text })
  noteOwnWords(prompt, text)
  await sendPrompt(prompt)
}
