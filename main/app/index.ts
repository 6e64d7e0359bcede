import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { app, protocol } from 'electron'
import { IPC_CHANNELS } from '../../shared/bridge/channels'
import { VOICE_PROTOCOL_SCHEME } from '../../shared/settings/voice-models'
import {
  adoptSearchPath,
  findConfiguredEngineKind,
  setVellExecutableOverride,
} from '../agent/find/cli'
import { startVellAgentInstall } from '../agent/install/shipped-release'
import { disableCwdExecutableSearch } from '../agent/process/run-environment'
import { agentResourcePath } from '../agent/resources'
import { appLog } from '../base/app-log'
import { getGuiDataDir } from '../base/data-dir'
import { holdRequests, receive } from '../base/handle'
import { fetchAllCatalogPackages } from '../extensions/packages/catalog'
import { finishBrokenOffChange } from '../extensions/packages/packages'
import { ensureGitOnPath } from '../git/find-git'
import { forgetCallersRepository } from '../git/run-git'
import { activityStatsStore } from '../sessions/activity/activity-stats'
import { loadAppSettings, saveAppSettings } from '../settings/app-settings'
import { applyLanguageSetting } from '../settings/language'
import { workspaceTrustStore } from '../settings/workspace-trust'
import { handleVoiceProtocolRequest } from '../voice/model-scheme'
import { getVoiceModelsDir } from '../voice/model-store'
import { EditorGuard } from './editor-guard'
import { adoptDetectedAgent } from './first-run'
import { giveUp } from './give-up'
import { migrateLegacyGuiData } from './legacy-data'
import { MainWindow } from './main-window'
import { createApplicationMenu } from './menu'
import { guardContents, type PreviewPlace } from './preview-session'
import { Quit } from './quit'
import { registerIpcHandlers } from './registry'
import { applyWorkspaceFromEnv } from './requested-folder'
import { createServices, type Services } from './services'
import { AppTray } from './tray'

const AGENT_SEARCH_PATIENCE_MS = 1500

/** What the first view shows from files alone. */
const NEED_NO_PROGRAM = [
  IPC_CHANNELS.SETTINGS_GET_ALL,
  IPC_CHANNELS.THEMES_LIST,
  IPC_CHANNELS.I18N_GET_ENVIRONMENT,
  IPC_CHANNELS.WORKSPACE_LIST,
  IPC_CHANNELS.WORKSPACE_GET_ACTIVE,
  IPC_CHANNELS.SESSION_LIST,
  IPC_CHANNELS.SESSION_LIST_ARCHIVED,
  IPC_CHANNELS.ACTIVITY_GET_STATS,
  IPC_CHANNELS.NOTES_LIST,
  IPC_CHANNELS.TAG_GET_ALL,
  IPC_CHANNELS.TAG_GET_ALL_USED,
  IPC_CHANNELS.TAG_AUTO_GET_ALL,
  IPC_CHANNELS.THEMES_SET_WINDOW_BACKGROUND,
]

disableCwdExecutableSearch(process.env, process.platform)
forgetCallersRepository(process.env)

process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
  // A child or the terminal went away while we wrote to it.
  if (error?.code === 'EPIPE' || error?.message?.includes('EPIPE')) return
  console.error('Uncaught exception:', error)
  appLog.error('app', 'Uncaught exception', error)
})

/** Goes on from where `entry.ts` has left off. */
export function run(isExternal: boolean): void {
  const iconPath = agentResourcePath(join('icons', 'icon.png'))
  const editorGuard = new EditorGuard()
  const tray = new AppTray()
  const quit = new Quit()
  let services: Services | undefined

  const previews: PreviewPlace = {
    folder: () => services?.workspaceManager.getActivePanelRoot() ?? null,
    isTrusted: (folder) => workspaceTrustStore.isTrusted(folder),
  }
  const mainWindow = new MainWindow({
    editorGuard,
    iconPath,
    previews,
    hidesOnClose: () => tray.hidesWindow(quit.isQuitting),
    onHidden: () => tray.notifyFirstHide(),
  })

  // A launch during the start has its wish already: the window comes forward when it is ready.
  let isStarted = false
  const showMainWindow = () => {
    if (isStarted && !quit.isQuitting) mainWindow.show()
  }
  app.on('second-instance', showMainWindow)
  app.on('web-contents-created', (_event, contents) => guardContents(contents, previews))
  quit.install(editorGuard, mainWindow)

  const git = ensureGitOnPath()
  if (!git) appLog.warn('git', 'No Git executable found; repository features are unavailable')
  else if (git.addedToPath) appLog.info('git', `Added Git to PATH: ${git.executable}`)

  async function start(): Promise<void> {
    if (!isExternal) {
      const appDataDir = app.getPath('appData')
      await migrateLegacyGuiData({ appDataDir, userDataDir: getGuiDataDir() })
    }
    if (!app.isPackaged) app.dock?.setIcon(agentResourcePath(join('icons', 'icon-macos.png')))

    services = createServices()
    const { workspaceManager, teamPackage } = services
    await workspaceManager.initialize()
    await applyWorkspaceFromEnv(workspaceManager)
    protocol.handle(VOICE_PROTOCOL_SCHEME, ({ url }) =>
      handleVoiceProtocolRequest(url, getVoiceModelsDir()),
    )

    const stored = await loadAppSettings()
    setVellExecutableOverride(stored.vellExecutablePath, stored.vellEngine)
    startVellAgentInstall()
    // What the page starts needs the user's own PATH, and an open choice the agent that is found. A slow
    // shell is not waited for.
    const known = Promise.all([adoptSearchPath(), findConfiguredEngineKind()]).catch(() => {})
    const canRunPrograms = Promise.race([known, sleep(AGENT_SEARCH_PATIENCE_MS)])
    holdRequests(canRunPrograms, NEED_NO_PROGRAM)
    const settings = await adoptDetectedAgent(stored)
    setVellExecutableOverride(settings.vellExecutablePath, settings.vellEngine)
    applyLanguageSetting(settings.language)

    receive('ui:editor-dirty-set', (dirty, fileName) =>
      editorGuard.setDirty(dirty === true, typeof fileName === 'string' ? fileName : null),
    )
    registerIpcHandlers(services, {
      tray,
      windowControls: { getWindow: mainWindow.get, showWindow: showMainWindow },
      iconPath,
    })
    createApplicationMenu((ignoreCache) => void mainWindow.reload(ignoreCache))
    await teamPackage
      .initialize()
      .catch((error) => appLog.warn('teams', 'Could not set up the teams package', error))
    if (quit.isQuitting) return
    teamPackage.startWatching()
    mainWindow.create()
    isStarted = true

    tray.setup({
      getWindow: mainWindow.get,
      quit: () => app.quit(),
      iconPath,
      hasSeenHint: settings.hasSeenTrayHint,
      onHintShown: () => void saveAppSettings({ hasSeenTrayHint: true }).catch(() => {}),
    })
    tray.setEnabled(settings.minimizeToTrayOnClose)
    app.on('activate', showMainWindow)
    void activityStatsStore.refresh()
    canRunPrograms
      .then(() => finishBrokenOffChange())
      // npm removes what it has not installed itself.
      .then((isDone) => (isDone ? teamPackage.initialize() : null))
      .catch((error) => appLog.warn('packages', 'Could not finish the change of a package', error))
    // So that the page finds it ready.
    fetchAllCatalogPackages().catch(() => {})
  }

  app
    .whenReady()
    .then(start)
    .catch((error: unknown) => {
      if (isStarted) appLog.error('app', 'Failed to finish the start', error)
      else giveUp(error)
    })
}
