import { getVellCli, setVellExecutableOverride } from '../agent/find/cli'
import { registerCouncilHandlers } from '../council/council-handlers'
import { registerModelHandlers, registerModelsConfigHandlers } from '../extensions/models'
import { registerPackageHandlers } from '../extensions/packages/package-handlers'
import { registerSkillsMcpHandlers } from '../extensions/skills/skill-handlers'
import { registerFileHandlers } from '../files/file-handlers'
import { registerGitConveyorHandlers } from '../git/conveyor-handlers'
import { registerLinkedTaskHandlers } from '../git/linked-tasks/handlers'
import { registerNoteHandlers } from '../sessions/notes/note-handlers'
import { registerSessionHandlers } from '../sessions/session-handlers'
import { registerTagHandlers } from '../sessions/tags/tag-handlers'
import { registerPermissionRulesHandlers } from '../settings/permission-rules-handlers'
import { registerSettingsHandlers } from '../settings/settings-handlers'
import { registerVerdaneHandlers } from '../settings/verdane/verdane-handlers'
import { registerSubagentHandlers } from '../subagents/subagent-handlers'
import { registerTeamRoleHandlers } from '../teams/line-up/role-handlers'
import { registerTeamSquadHandlers } from '../teams/line-up/squad-handlers'
import { startTeamChainRequests } from '../teams/run/chain-requests'
import { registerTeamActiveHandlers } from '../teams/run/team-active-handlers'
import { registerTeamHandlers } from '../teams/team-handlers'
import { registerTerminalHandlers } from '../terminal/terminal-handlers'
import { registerThemeHandlers } from '../themes/theme-handlers'
import { registerVoiceHandlers } from '../voice/voice-handlers'
import { spareWorkflowSessions } from '../workflows/spare-sessions'
import { registerWorkflowHandlers } from '../workflows/workflow-handlers'
import { wireWorkspaceActivity } from '../workspaces/activity/activity-handlers'
import type { WindowControls } from '../workspaces/activity/notifications'
import { registerAskUserHandlers } from '../workspaces/questions/agent-questions'
import {
  createExtensionUiRouter,
  wireExtensionUiIpc,
} from '../workspaces/questions/dialog-handlers'
import { QuestionOwners } from '../workspaces/questions/question-owners'
import { registerVellHandlers } from '../workspaces/runtimes/agent-handlers'
import { followPermissionMode } from '../workspaces/runtimes/permission-mode'
import { followTrust } from '../workspaces/runtimes/trust'
import { registerWorkspaceHandlers } from '../workspaces/workspace-handlers'
import { applyRunOnStartup } from './autostart'
import { registerDiagnosticsHandlers } from './diagnostics'
import type { Services } from './services'
import { registerSystemHandlers, registerUpdateHandlers } from './system-handlers'
import type { AppTray } from './tray'

export interface AppControls {
  tray: AppTray
  windowControls: WindowControls
  iconPath: string
}

/** One entry a handler group. */
const HANDLER_GROUPS: ((services: Services, controls: AppControls) => void)[] = [
  registerVellHandlers,
  (services) => registerSessionHandlers({ ...services, tabs: services.sessionTabs }),
  registerModelHandlers,
  ({ workspaceManager, globalDictationShortcut }, { tray }) =>
    registerSettingsHandlers({
      activeWorkspacePath: () => workspaceManager.getActiveWorkspace()?.path,
      setVellExecutableOverride(path, engine) {
        setVellExecutableOverride(path, engine)
        // So that it is known by the time someone asks for it.
        getVellCli().catch(() => {})
      },
      applyRunOnStartup,
      setTrayEnabled: (enabled) => tray.setEnabled(enabled),
      applyDictationShortcut: (binding) => globalDictationShortcut.apply(binding),
      applyPermissionMode: followPermissionMode(workspaceManager),
    }),
  ({ workspaceManager }) =>
    registerPermissionRulesHandlers({
      workspaceManager,
      applyTrust: followTrust(workspaceManager),
    }),
  registerThemeHandlers,
  registerTeamRoleHandlers,
  ({ teamRuntime }) =>
    registerTeamSquadHandlers({ onSaved: (squad) => teamRuntime.updateSquad(squad) }),
  registerTeamActiveHandlers,
  ({ teamRuntime }) => startTeamChainRequests(teamRuntime.applyChainRequest),
  registerVerdaneHandlers,
  ({ workspaceManager, notesManager, terminals }) =>
    registerWorkspaceHandlers({
      workspaceManager,
      // The workspace is gone by then, whatever becomes of its notes.
      reassignNotes: (workspaceId) => notesManager.reassignToGlobal(workspaceId).catch(() => {}),
      stopTerminal: (workspaceId) => void terminals.stop(workspaceId),
    }),
  registerModelsConfigHandlers,
  registerCouncilHandlers,
  ({ workspaceManager, teamPackage }) =>
    registerPackageHandlers({
      workspaceManager,
      // npm removes what it has not installed itself.
      onChanged: () => void teamPackage.initialize().catch(() => {}),
    }),
  registerSkillsMcpHandlers,
  ({ tagManager }) => registerTagHandlers(tagManager),
  ({ notesManager }) => registerNoteHandlers(notesManager),
  registerFileHandlers,
  registerGitConveyorHandlers,
  registerLinkedTaskHandlers,
  registerTerminalHandlers,
  registerVoiceHandlers,
  registerSystemHandlers,
  registerUpdateHandlers,
  registerSubagentHandlers,
  registerDiagnosticsHandlers,
  registerWorkflowHandlers,
  spareWorkflowSessions,
  registerTeamHandlers,
]

/** Makes everything that the page may ask answerable; called once, before it loads. */
export function registerIpcHandlers(services: Services, controls: AppControls): void {
  const { workspaceManager, broadcast } = services
  workspaceManager.onSessionRuntime((info) => broadcast('event:session-runtime', info))
  for (const register of HANDLER_GROUPS) register(services, controls)
  // First the marks, then the dialogs: an agent's status counts before its dialogs do.
  const activity = wireWorkspaceActivity(services, controls.windowControls, controls.iconPath)
  const questions = new QuestionOwners(workspaceManager, (id) => void channel.dismiss(id))
  const router = createExtensionUiRouter({
    workspaceManager,
    broadcast,
    onPendingCounts: activity.handlePendingCounts,
    countQuestions: () => questions.counts(),
  })
  const channel = registerAskUserHandlers({
    broadcast,
    onChange: (requests) => {
      questions.follow(requests)
      router.pushCounts()
    },
  })
  wireExtensionUiIpc({ router, workspaceManager, broadcast })
  workspaceManager.onFileChange((change) => broadcast('event:file-change', change))
}
