import type { MenuAction } from '../../shared/bridge/channels'
import type { ShortcutAction } from '../../shared/types/settings'
import { inBackground } from '../failures'
import type { TextKey, Translate } from '../i18n'
import { useAppStore } from '../store'
import { selectAgentLabel } from '../store/labels'
import { sessionTabToClose } from '../store/sessions/tabs'
import type { AppStore } from '../store/store'
import {
  beginSession,
  goToProject,
  goToSession,
  openProject,
  requestCommitPushDialog,
  showChat,
  toggleChatPart,
  toggleSidePanel,
} from './moves'
import { holdPushToTalk } from './voice-shortcut'

/** Something the user can do from anywhere: with a key, as a command, from a menu. */
export interface Action {
  /** Of a shortcut, the name its keys are stored under. */
  name: string
  label: TextKey
  /** What is typed after the slash. */
  command?: string
  /** What the list of commands says about it, if not its label. */
  description?: TextKey
  /** The entries of the application's menu that do the same. */
  menu?: MenuAction[]
  isAvailable?: (state: AppStore) => boolean
  /** Without one, the main process acts. */
  run?: (state: AppStore) => unknown
}

/** Commands come in this order. */
const ACTIONS: Action[] = [
  {
    name: 'compact',
    label: 'commands.compact.description',
    command: 'compact',
    run: (state) => state.compactContext(),
  },
  {
    name: 'modelSelector',
    label: 'settings.shortcuts.modelSelector',
    command: 'model',
    description: 'commands.model.description',
    run: (state) => {
      showChat(state)
      state.requestModelSelectorOpen()
    },
  },
  {
    name: 'clone',
    label: 'commands.clone.description',
    command: 'clone',
    isAvailable: ({ vellEngine }) => vellEngine !== 'qor',
    run: (state) => inBackground(state.cloneBranch()),
  },
  {
    name: 'newSession',
    label: 'common.newSession',
    command: 'new',
    description: 'commands.new.description',
    menu: ['menu:new-session'],
    run: (state) => {
      if (state.activeWorkspace) showChat(state)
      return beginSession(state)
    },
  },
  {
    name: 'task',
    label: 'commands.task.description',
    command: 'task',
    run: (state) => state.setTaskLauncherOpen(true),
  },
  {
    name: 'linkedTask',
    label: 'commands.linkedTask.description',
    command: 'linked-task',
    run: (state) => state.setLinkedTaskDialog({ view: 'start' }),
  },
  {
    name: 'newRepoSet',
    label: 'commands.newRepoSet.description',
    command: 'new-repo-set',
    run: (state) => state.setLinkedTaskDialog({ view: 'edit', setId: null }),
  },
  {
    name: 'addRepo',
    label: 'commands.addRepo.description',
    command: 'add-repo',
    isAvailable: ({ activeWorkspace }) => activeWorkspace?.kind === 'repoSet',
    run: (state) => state.addRepoToLinkedTask(),
  },
  {
    name: 'resume',
    label: 'commands.resume.description',
    command: 'resume',
    run: (state) => state.setCurrentView('sessions'),
  },
  {
    name: 'fork',
    label: 'commands.fork.description',
    command: 'fork',
    run: (state) => state.setCurrentView('timeline'),
  },
  {
    name: 'settings',
    label: 'common.settings',
    command: 'settings',
    description: 'commands.settings.description',
    menu: ['menu:new-workspace'],
    run: (state) => state.setCurrentView('settings'),
  },
  {
    name: 'sidebar',
    label: 'settings.shortcuts.sidebar',
    run: (state) => state.toggleSidebar(),
  },
  {
    name: 'files',
    label: 'chat.toolbar.fileTree',
    run: (state) => toggleSidePanel(state, 'files'),
  },
  {
    name: 'diff',
    label: 'chat.toolbar.diffViewer',
    run: (state) => toggleSidePanel(state, 'diff'),
  },
  {
    name: 'terminal',
    label: 'chat.toolbar.terminal',
    run: (state) => toggleChatPart(state, state.terminalOpen, state.toggleTerminal),
  },
  {
    name: 'review',
    label: 'chat.toolbar.reviewPanel',
    run: (state) => toggleChatPart(state, state.reviewOpen, state.toggleReview),
  },
  {
    name: 'previousProject',
    label: 'settings.shortcuts.previousProject',
    run: (state) => goToProject(state, 'previous'),
  },
  {
    name: 'nextProject',
    label: 'settings.shortcuts.nextProject',
    run: (state) => goToProject(state, 'next'),
  },
  {
    name: 'previousSession',
    label: 'settings.shortcuts.previousSession',
    run: (state) => goToSession(state, 'previous'),
  },
  {
    name: 'nextSession',
    label: 'settings.shortcuts.nextSession',
    run: (state) => goToSession(state, 'next'),
  },
  {
    name: 'closeSession',
    label: 'workspaceTabs.closeSessionTab',
    menu: ['menu:close-session'],
    isAvailable: (state) => sessionTabToClose(state) !== null,
    run: (state) => state.closeSessionTab(sessionTabToClose(state)!),
  },
  {
    name: 'openProject',
    label: 'dialogs.openProject.title',
    menu: ['menu:open-project'],
    run: openProject,
  },
  {
    name: 'commitPush',
    label: 'settings.shortcuts.commitPush',
    run: requestCommitPushDialog,
  },
  {
    name: 'commandPalette',
    label: 'settings.shortcuts.commandPalette',
    run: (state) => state.setCommandPalette(true),
  },
  {
    name: 'notes',
    label: 'settings.shortcuts.notes',
    run: (state) => state.setNotePickerOpen(!state.notePickerOpen),
  },
  {
    name: 'thinkingBlocks',
    label: 'settings.shortcuts.thinkingBlocks',
    run: (state) => state.toggleAllThinking(),
  },
  {
    name: 'pushToTalk',
    label: 'settings.shortcuts.pushToTalk',
    run: holdPushToTalk,
  },
  {
    name: 'globalDictation',
    label: 'settings.shortcuts.globalDictation',
  },
]

export function findAction(name: ShortcutAction): Action {
  return ACTIONS.find((action) => action.name === name)!
}

export const isAvailable = (action: Action, state: AppStore): boolean =>
  action.run !== undefined && (action.isAvailable?.(state) ?? true)

/** Every action reports its own failure, if it has one to report. */
export function runAction(action: Action): void {
  const state = useAppStore.getState()
  if (isAvailable(action, state)) void action.run?.(state)
}

export function runMenuAction(entry: MenuAction): void {
  const action = ACTIONS.find(({ menu }) => menu?.includes(entry))
  if (action) runAction(action)
}

export interface GuiCommand {
  name: string
  description: string
  run: () => void
}

/** The application's own slash commands. */
export function guiCommands(state: AppStore, t: Translate): GuiCommand[] {
  const agent = selectAgentLabel(state)
  return ACTIONS.flatMap((action) =>
    action.command && isAvailable(action, state)
      ? {
          name: action.command,
          description: t(action.description ?? action.label, { agent }),
          run: () => runAction(action),
        }
      : [],
  )
}
