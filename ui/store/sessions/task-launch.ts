import { cutText } from '../../../shared/text/cut-text'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { addFailure, addNotice } from '../chat/messages'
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
}

export async function launchTask(
  set: SetStore,
  get: GetStore,
  { workspaceId, prompt: typed, isolated }: TaskLaunch,
): Promise<boolean> {
  const prompt = typed.trim()
  if (!prompt) return false
  let isCurrent = () => true
  try {
    if (!(await get().activateWorkspace(workspaceId, { awaitingSession: true }))) return false
    const worktree = isolated ? await openWorktree(get, workspaceId, prompt) : null
    if (worktree && !(await get().activateWorkspace(worktree.id, { awaitingSession: true }))) {
      resumeLoading(set, get)
      return false
    }
    isCurrent = beginNavigation()
    const runtime = await whileMainMoves(
      window.vellDesktop.session.launchTask({ workspaceId: worktree?.id ?? workspaceId, prompt }),
    )
    if (!isCurrent()) return false
    showNewSession(set, runtime, { sessionLoading: true })
    if (worktree?.isReused) addNotice(get, t('store.messages.reusedWorktree'))
    scheduleSessionListRefresh(get)
    return true
  } catch (error) {
    if (isCurrent()) {
      addFailure(get, t('store.messages.taskLaunchError', { detail: formatIpcError(error) }))
      resumeLoading(set, get)
    }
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
