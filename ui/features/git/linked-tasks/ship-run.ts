import type { LinkedRepoStatus, ShipResult } from '../../../../shared/types/git'
import { formatIpcError } from '../../../failures'
import { t } from '../../../i18n'
import { useAppStore } from '../../../store'
import { isWorkspaceAtWork } from '../../../store/sessions/at-work'
import { createKeptState } from '../kept-state'
import { tellFailureElsewhere } from '../tell-elsewhere'
import { refreshWorktreeViews } from '../worktree-refresh'
import { failedRepoNames, mergeShipResults } from './ship-results'

export interface ShipForm {
  message: string
  title: string
  body: string
  /** Checked ones, by repository. */
  newFiles: Record<string, string[]>
}

interface ShipRun {
  form: ShipForm
  /** By repository, as the form listed them. */
  branches: Record<string, string>
  isBusy: boolean
  result: ShipResult | null
  error: string | null
}

/** By workspace, from the first attempt until the user closes its dialog. */
export const shipRuns = createKeptState<ShipRun>()

async function run(workspaceId: string, before: ShipRun, repos?: string[]): Promise<void> {
  if (shipRuns.get(workspaceId)?.isBusy) return
  const { form, branches } = before
  let { result } = before
  let error: string | null = null
  shipRuns.set(workspaceId, { ...before, isBusy: true, error })
  try {
    const message = form.message.trim()
    const title = form.title.trim()
    if (!message) throw new Error(t('conveyor.errors.commitMessageRequired'))
    if (!title) throw new Error(t('conveyor.errors.prTitleRequired'))
    if (isWorkspaceAtWork(useAppStore.getState(), workspaceId))
      throw new Error(t('repoSets.ship.errors.agentWorking'))
    const request = { message, title, body: form.body.trim(), newFiles: form.newFiles, branches }
    const { linkedTask } = window.vellDesktop
    const answer = await linkedTask.ship(workspaceId, { ...request, ...(repos && { repos }) })
    result = result ? mergeShipResults(result, answer) : answer
  } catch (failure) {
    error = formatIpcError(failure)
  }
  shipRuns.set(workspaceId, { ...before, isBusy: false, result, error })
  const hasFailed = error !== null || (result !== null && failedRepoNames(result).length > 0)
  if (useAppStore.getState().activeWorkspace?.id === workspaceId) refreshWorktreeViews()
  else if (hasFailed) tellFailureElsewhere('repoSets.ship.errors.failedElsewhere', workspaceId)
}

export function shipAll(workspaceId: string, form: ShipForm, rows: LinkedRepoStatus[]): void {
  const branches = Object.fromEntries(
    rows.flatMap(({ name, branch, problem }) => (branch && !problem ? [[name, branch]] : [])),
  )
  void run(workspaceId, { form, branches, isBusy: false, result: null, error: null })
}

export function retryFailed(workspaceId: string): void {
  const before = shipRuns.get(workspaceId)
  if (!before?.result) return
  // Where nothing was committed, the user may have been told to take another branch.
  const branches = { ...before.branches }
  for (const repo of before.result.repos) {
    if (repo.outcome === 'failed' && repo.failedStep === 'commit') delete branches[repo.name]
  }
  void run(workspaceId, { ...before, branches }, failedRepoNames(before.result))
}
