import { cutText } from '../../../shared/text/cut-text'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { addNotice } from '../chat/messages'
import { scheduleSessionListRefresh } from '../shown/list'
import { beginNavigation, whileMainMoves } from '../shown/navigation'
import type { GetStore, SetStore } from '../store'
import { resumeLoading } from './history'
import { showNewSession } from './show-new-session'

const MAX_TAB_LABEL = 60

export interface TaskLaunch {
  workspaceId: string
  prompt: string
  /** In a git worktree of its own. */
  isolated: boolean
  /** Is told why it could not be launched; not when the user has called it off. */
  onFailure: (text: string) => void
}

export async function launchTask(
  set: SetStore,
  get: GetStore,
  { workspaceId, prompt: typed, isolated, onFailure }: TaskLaunch,
): Promise<boolean> {
  const prompt = typed.trim()
  if (!prompt) return false
  // Before there is a worktree, which declining would leave behind.
  if (isolated && !(await get().confirmDiscardEditorChanges())) return false
  const enter = (id: string) =>
    get().activateWorkspace(id, { awaitingSession: true, skipDirtyConfirm: isolated, onFailure })
  let isCurrent = () => true
  try {
    if (!(await enter(workspaceId))) return false
    const worktree = isolated ? await openWorktree(get, workspaceId, prompt) : null
    if (worktree && !(await enter(worktree.id))) {
      resumeLoading(set, get)
      return false
    }
    isCurrent = beginNavigation()
    const runtime = await whileMainMoves(
      window.vellDesktop.session.launchTask({ workspaceId: worktree?.id ?? workspaceId, prompt }),
    )
    // It runs all the same, and must not be launched a second time.
    if (!isCurrent()) return true
    showNewSession(set, runtime, { sessionLoading: true })
    if (worktree?.isReused) addNotice(get, t('store.messages.reusedWorktree'))
    scheduleSessionListRefresh(get)
    return true
  } catch (error) {
    onFailure(t('store.messages.taskLaunchError', { detail: formatIpcError(error) }))
    if (isCurrent()) resumeLoading(set, get)
    return false
  }
}

async function openWorktree(get: GetStore, sourceWorkspaceId: string, taskPrompt: string) {
  const known = new Set(get().workspaces.map(({ id }) => id))
  const workspace = await window.vellDesktop.workspace.createTab({
    name: taskLabel(taskPrompt),
    sourceWorkspaceId,
    taskPrompt,
    startVell: false,
  })
  await get().loadWorkspaces()
  const isAdopted = workspace.kind === 'worktree' && workspace.managed === false
  return { id: workspace.id, isReused: known.has(workspace.id) || isAdopted }
}

function taskLabel(prompt: string): string {
  const firstLine = prompt.split(/\r?\n/, 1)[0]!.trim()
  return cutText(firstLine, MAX_TAB_LABEL) || t('store.messages.defaultTaskLabel')
}
