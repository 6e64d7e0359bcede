import { useEffect } from 'react'
import type { WorkspaceActivationIntent } from '../../shared/types/workspace'
import { inBackground } from '../failures'
import { followTeammate } from './agent/teammate-turns'
import { useAppStore } from './index'
import { initialize } from './page-start'

/** Mounted once by the root, in this order: the pushes, the start. */
export function useVellEvents(): void {
  useEffect(subscribeToPushes, [])
}

let isInitialized = false

export function useInitialize(): void {
  useEffect(() => {
    if (isInitialized) return
    isInitialized = true
    void initialize()
  }, [])
}

/** The store follows what main pushes, until the answer is called. */
export function subscribeToPushes(): () => void {
  const bridge = window.vellDesktop
  const store = useAppStore.getState()
  const unsubscribe = [
    bridge.onEvent(store.handleVellEvent),
    bridge.onPendingPrompts(store.handlePendingPromptCounts),
    bridge.onWorkspaceActivity(store.handleWorkspaceActivity),
    bridge.onSessionRuntime(store.handleSessionRuntime),
    bridge.askUser.onPending(({ requests }) => store.setAskUserRequests(requests)),
    bridge.teamActive.onChanged(store.setActiveTeams),
    bridge.onTeamMemberEvent(followTeammate),
    bridge.team.onPackageStatus(store.setTeamPackageStatus),
    bridge.onActivateWorkspace((intent) => {
      inBackground(bridge.workspace.takePendingActivation())
      void activateWorkspaceIntent(intent)
    }),
  ]
  inBackground(bridge.askUser.list().then(({ requests }) => store.setAskUserRequests(requests)))
  inBackground(bridge.teamActive.get().then(store.setActiveTeams))
  inBackground(bridge.team.packageStatus().then(store.setTeamPackageStatus))
  void store.recoverPendingPrompts()
  // A notification may have been clicked before this page was there.
  inBackground(
    bridge.workspace
      .takePendingActivation()
      .then((intent) => intent && activateWorkspaceIntent(intent)),
  )
  return () => {
    for (const end of unsubscribe) end()
  }
}

export async function activateWorkspaceIntent({
  workspaceId,
  sessionPath,
}: WorkspaceActivationIntent): Promise<void> {
  const { workspaces, activateWorkspace, switchSession } = useAppStore.getState()
  if (workspaces.length > 0 && workspaces.every(({ id }) => id !== workspaceId)) return
  const options = { awaitingSession: Boolean(sessionPath), inChat: true }
  if (!(await activateWorkspace(workspaceId, options))) return
  const folder = useAppStore.getState().activeWorkspace?.path
  if (sessionPath && folder) await switchSession(sessionPath, folder, { keepView: true })
}
