import activity from './activity.json'
import app from './app.json'
import builtinModels from './builtinModels.json'
import chat from './chat.json'
import commandGroups from './commandGroups.json'
import commandSources from './commandSources.json'
import commands from './commands.json'
import common from './common.json'
import composer from './composer.json'
import contextMenu from './contextMenu.json'
import conveyor from './conveyor.json'
import council from './council.json'
import customModels from './customModels.json'
import diagnostics from './diagnostics.json'
import dialogs from './dialogs.json'
import diff from './diff.json'
import editorGuard from './editorGuard.json'
import errors from './errors.json'
import files from './files.json'
import home from './home.json'
import imageViewer from './imageViewer.json'
import language from './language.json'
import menu from './menu.json'
import missionControl from './missionControl.json'
import models from './models.json'
import notes from './notes.json'
import notifications from './notifications.json'
import packages from './packages.json'
import palette from './palette.json'
import permissionMode from './permissionMode.json'
import permissionRules from './permissionRules.json'
import permissions from './permissions.json'
import repoSets from './repoSets.json'
import review from './review.json'
import sessions from './sessions.json'
import settings from './settings.json'
import sidebar from './sidebar.json'
import skills from './skills.json'
import stats from './stats.json'
import status from './status.json'
import statusBar from './statusBar.json'
import store from './store.json'
import taskLauncher from './taskLauncher.json'
import team from './team.json'
import teamSettings from './teamSettings.json'
import terminal from './terminal.json'
import themes from './themes.json'
import thinking from './thinking.json'
import time from './time.json'
import timeline from './timeline.json'
import tools from './tools.json'
import tray from './tray.json'
import voice from './voice.json'
import workflows from './workflows.json'
import workspaceTabs from './workspaceTabs.json'

export default {
  activity,
  app,
  builtinModels,
  chat,
  commandGroups,
  commands,
  commandSources,
  common,
  composer,
  contextMenu,
  conveyor,
  council,
  customModels,
  diagnostics,
  dialogs,
  diff,
  editorGuard,
  errors,
  files,
  home,
  imageViewer,
  language,
  menu,
  missionControl,
  models,
  notes,
  notifications,
  packages,
  palette,
  permissionMode,
  permissionRules,
  permissions,
  repoSets,
  review,
  sessions,
  settings,
  sidebar,
  skills,
  stats,
  status,
  statusBar,
  store,
  taskLauncher,
  team,
  teamSettings,
  terminal,
  themes,
  thinking,
  time,
  timeline,
  tools,
  tray,
  voice,
  workflows,
  workspaceTabs,
}
