/*
 * Maps the page's bridge methods to IPC channels and derives the type of `window.vellDesktop` from
 * that map. The two channel maps are the only runtime values; the rest is types. The kind of a
 * channel decides the shape of its method: a request channel gives a function that returns a
 * promise, a push channel one that takes a callback and returns a way to unsubscribe. Arguments,
 * results and payloads come from the contract and are not repeated here. Members that do not
 * follow this pattern are typed by hand and laid over the derived ones.
 */
import type { MenuAction } from './channels'
import { IPC_CHANNELS } from './channels'
import type {
  BridgePushes,
  PushChannel,
  RequestArgs,
  RequestChannel,
  RequestResult,
} from './contract'

/** The groups of `window.vellDesktop`: which channel each method speaks on. */
export const BRIDGE_GROUPS = {
  vell: {
    start: IPC_CHANNELS.VELL_START,
    stop: IPC_CHANNELS.VELL_STOP,
    restart: IPC_CHANNELS.VELL_RESTART,
    getStatus: IPC_CHANNELS.VELL_STATUS,
    agentInfo: IPC_CHANNELS.VELL_AGENT_INFO,
    detectInstallations: IPC_CHANNELS.VELL_DETECT_INSTALLATIONS,
  },
  commands: {
    prompt: IPC_CHANNELS.VELL_PROMPT,
    steer: IPC_CHANNELS.VELL_STEER,
    followUp: IPC_CHANNELS.VELL_FOLLOW_UP,
    abort: IPC_CHANNELS.VELL_ABORT,
    bash: IPC_CHANNELS.VELL_BASH,
    abortBash: IPC_CHANNELS.VELL_ABORT_BASH,
  },
  session: {
    createNew: IPC_CHANNELS.SESSION_NEW,
    launchTask: IPC_CHANNELS.SESSION_LAUNCH_TASK,
    closeRuntime: IPC_CHANNELS.SESSION_CLOSE_RUNTIME,
    hasBackgroundWork: IPC_CHANNELS.SESSION_HAS_BACKGROUND_WORK,
    switch: IPC_CHANNELS.SESSION_SWITCH,
    listRuntimes: IPC_CHANNELS.SESSION_LIST_RUNTIMES,
    fork: IPC_CHANNELS.SESSION_FORK,
    clone: IPC_CHANNELS.SESSION_CLONE,
    list: IPC_CHANNELS.SESSION_LIST,
    listAll: IPC_CHANNELS.SESSION_LIST_ALL,
    resumeTarget: IPC_CHANNELS.SESSION_RESUME_TARGET,
    getState: IPC_CHANNELS.SESSION_GET_STATE,
    getMessages: IPC_CHANNELS.SESSION_GET_MESSAGES,
    getHistory: IPC_CHANNELS.SESSION_GET_HISTORY,
    getToolCalls: IPC_CHANNELS.SESSION_GET_TOOL_CALLS,
    exportMarkdown: IPC_CHANNELS.SESSION_EXPORT_MARKDOWN,
    getStats: IPC_CHANNELS.SESSION_GET_STATS,
    setName: IPC_CHANNELS.SESSION_SET_NAME,
    exportHtml: IPC_CHANNELS.SESSION_EXPORT_HTML,
    getForkMessages: IPC_CHANNELS.SESSION_GET_FORK_MESSAGES,
    getStreamingText: IPC_CHANNELS.SESSION_GET_STREAMING_TEXT,
    getLineage: IPC_CHANNELS.SESSION_GET_LINEAGE,
    compact: IPC_CHANNELS.SESSION_COMPACT,
    delete: IPC_CHANNELS.SESSION_DELETE,
    archive: IPC_CHANNELS.SESSION_ARCHIVE,
    unarchive: IPC_CHANNELS.SESSION_UNARCHIVE,
    listArchived: IPC_CHANNELS.SESSION_LIST_ARCHIVED,
  },
  model: {
    set: IPC_CHANNELS.MODEL_SET,
    cycle: IPC_CHANNELS.MODEL_CYCLE,
    listAvailable: IPC_CHANNELS.MODEL_LIST_AVAILABLE,
  },
  thinking: {
    setLevel: IPC_CHANNELS.THINKING_SET_LEVEL,
    cycleLevel: IPC_CHANNELS.THINKING_CYCLE_LEVEL,
  },
  settings: {
    getAll: IPC_CHANNELS.SETTINGS_GET_ALL,
    save: IPC_CHANNELS.SETTINGS_SAVE,
  },
  i18n: {
    getEnvironment: IPC_CHANNELS.I18N_GET_ENVIRONMENT,
  },
  permissionRules: {
    get: IPC_CHANNELS.PERMISSION_RULES_GET,
    set: IPC_CHANNELS.PERMISSION_RULES_SET,
    importFromFile: IPC_CHANNELS.PERMISSION_RULES_IMPORT,
    exportToFile: IPC_CHANNELS.PERMISSION_RULES_EXPORT,
    workspaceStatus: IPC_CHANNELS.PERMISSION_RULES_WORKSPACE_STATUS,
    removeWorkspace: IPC_CHANNELS.PERMISSION_RULES_REMOVE_WORKSPACE,
    setWorkspaceTrust: IPC_CHANNELS.PERMISSION_RULES_SET_WORKSPACE_TRUST,
  },
  themes: {
    list: IPC_CHANNELS.THEMES_LIST,
    save: IPC_CHANNELS.THEMES_SAVE,
    delete: IPC_CHANNELS.THEMES_DELETE,
    installFromUrl: IPC_CHANNELS.THEMES_INSTALL_URL,
    export: IPC_CHANNELS.THEMES_EXPORT,
    import: IPC_CHANNELS.THEMES_IMPORT,
    gallery: IPC_CHANNELS.THEMES_GALLERY_LIST,
    galleryImage: IPC_CHANNELS.THEMES_GALLERY_IMAGE,
    setWindowBackground: IPC_CHANNELS.THEMES_SET_WINDOW_BACKGROUND,
  },
  workspace: {
    list: IPC_CHANNELS.WORKSPACE_LIST,
    create: IPC_CHANNELS.WORKSPACE_CREATE,
    remove: IPC_CHANNELS.WORKSPACE_REMOVE,
    rename: IPC_CHANNELS.WORKSPACE_RENAME,
    changePath: IPC_CHANNELS.WORKSPACE_CHANGE_PATH,
    pathExists: IPC_CHANNELS.WORKSPACE_PATH_EXISTS,
    setActive: IPC_CHANNELS.WORKSPACE_SET_ACTIVE,
    getActive: IPC_CHANNELS.WORKSPACE_GET_ACTIVE,
    startVell: IPC_CHANNELS.WORKSPACE_START_VELL,
    stopVell: IPC_CHANNELS.WORKSPACE_STOP_VELL,
    createTab: IPC_CHANNELS.WORKSPACE_CREATE_TAB,
    getActivity: IPC_CHANNELS.WORKSPACE_ACTIVITY_GET,
    takePendingActivation: IPC_CHANNELS.WORKSPACE_TAKE_PENDING_ACTIVATION,
  },
  repoSets: {
    list: IPC_CHANNELS.REPO_SET_LIST,
    save: IPC_CHANNELS.REPO_SET_SAVE,
    delete: IPC_CHANNELS.REPO_SET_DELETE,
    inspectFolder: IPC_CHANNELS.REPO_SET_INSPECT_FOLDER,
  },
  linkedTask: {
    create: IPC_CHANNELS.LINKED_TASK_CREATE,
    addRepo: IPC_CHANNELS.LINKED_TASK_ADD_REPO,
    focusRepo: IPC_CHANNELS.LINKED_TASK_FOCUS_REPO,
    status: IPC_CHANNELS.LINKED_TASK_STATUS,
    ship: IPC_CHANNELS.LINKED_TASK_SHIP,
  },
  packages: {
    listInstalled: IPC_CHANNELS.PACKAGE_LIST_INSTALLED,
    install: IPC_CHANNELS.PACKAGE_INSTALL,
    remove: IPC_CHANNELS.PACKAGE_REMOVE,
    update: IPC_CHANNELS.PACKAGE_UPDATE,
    updateAll: IPC_CHANNELS.PACKAGE_UPDATE_ALL,
    checkUpdates: IPC_CHANNELS.PACKAGE_CHECK_UPDATES,
    fetchCatalog: IPC_CHANNELS.PACKAGE_CATALOG_FETCH,
  },
  models: {
    read: IPC_CHANNELS.MODELS_READ,
    write: IPC_CHANNELS.MODELS_WRITE,
    readBuiltin: IPC_CHANNELS.MODELS_BUILTIN_READ,
  },
  council: {
    detect: IPC_CHANNELS.COUNCIL_DETECT,
    runConsultants: IPC_CHANNELS.COUNCIL_RUN_CONSULTANTS,
    arbiter: IPC_CHANNELS.COUNCIL_ARBITER,
    onProgress: IPC_CHANNELS.EVENT_COUNCIL_PROGRESS,
  },
  voice: {
    status: IPC_CHANNELS.VOICE_STATUS,
    install: IPC_CHANNELS.VOICE_INSTALL,
    cancel: IPC_CHANNELS.VOICE_CANCEL,
    remove: IPC_CHANNELS.VOICE_REMOVE,
    select: IPC_CHANNELS.VOICE_SELECT,
    onProgress: IPC_CHANNELS.EVENT_VOICE_PROGRESS,
    onShortcut: IPC_CHANNELS.EVENT_VOICE_SHORTCUT,
  },
  verdane: {
    status: IPC_CHANNELS.VERDANE_STATUS,
    saveKey: IPC_CHANNELS.VERDANE_SAVE_KEY,
    clearKey: IPC_CHANNELS.VERDANE_CLEAR_KEY,
    installSkill: IPC_CHANNELS.VERDANE_INSTALL_SKILL,
    removeSkill: IPC_CHANNELS.VERDANE_REMOVE_SKILL,
  },
  skills: {
    list: IPC_CHANNELS.SKILLS_LIST,
    read: IPC_CHANNELS.SKILLS_READ,
  },
  vellCommands: {
    list: IPC_CHANNELS.COMMANDS_LIST,
  },
  mcpServers: {
    list: IPC_CHANNELS.MCP_SERVERS_LIST,
  },
  tags: {
    get: IPC_CHANNELS.TAG_GET,
    set: IPC_CHANNELS.TAG_SET,
    add: IPC_CHANNELS.TAG_ADD,
    remove: IPC_CHANNELS.TAG_REMOVE,
    getAll: IPC_CHANNELS.TAG_GET_ALL,
    getAllUsed: IPC_CHANNELS.TAG_GET_ALL_USED,
    autoGetAll: IPC_CHANNELS.TAG_AUTO_GET_ALL,
    autoEnsure: IPC_CHANNELS.TAG_AUTO_ENSURE,
    autoRemove: IPC_CHANNELS.TAG_AUTO_REMOVE,
  },
  git: {
    status: IPC_CHANNELS.GIT_CONVEYOR_STATUS,
    trustRequest: IPC_CHANNELS.GIT_TRUST_REQUEST,
    generateCommitMessage: IPC_CHANNELS.GIT_COMMIT_MESSAGE_GENERATE,
    localBranches: IPC_CHANNELS.GIT_LOCAL_BRANCHES,
    switchBranch: IPC_CHANNELS.GIT_SWITCH_BRANCH,
    createBranch: IPC_CHANNELS.GIT_CREATE_BRANCH,
    commit: IPC_CHANNELS.GIT_CONVEYOR_COMMIT,
    push: IPC_CHANNELS.GIT_CONVEYOR_PUSH,
    createPullRequest: IPC_CHANNELS.GIT_CONVEYOR_CREATE_PR,
  },
  notes: {
    list: IPC_CHANNELS.NOTES_LIST,
    create: IPC_CHANNELS.NOTES_CREATE,
    update: IPC_CHANNELS.NOTES_UPDATE,
    remove: IPC_CHANNELS.NOTES_REMOVE,
  },
  files: {
    getTree: IPC_CHANNELS.FILE_TREE,
    search: IPC_CHANNELS.FILE_SEARCH,
    searchContent: IPC_CHANNELS.FILE_SEARCH_CONTENT,
    read: IPC_CHANNELS.FILE_READ,
    readAttachment: IPC_CHANNELS.FILE_READ_ATTACHMENT,
    write: IPC_CHANNELS.FILE_WRITE,
    getDiff: IPC_CHANNELS.FILE_DIFF,
    getStagedDiff: IPC_CHANNELS.FILE_STAGED_DIFF,
    getShownChanges: IPC_CHANNELS.FILE_SHOWN_CHANGES,
    discardDiff: IPC_CHANNELS.FILE_DISCARD_DIFF,
    setWatchDemand: IPC_CHANNELS.FILE_WATCH_DEMAND,
    getGitStatus: IPC_CHANNELS.GIT_STATUS,
    getGitStatusChanges: IPC_CHANNELS.GIT_STATUS_CHANGES,
    getGitBranch: IPC_CHANNELS.GIT_BRANCH,
    getGitPrefix: IPC_CHANNELS.GIT_PREFIX,
  },
  system: {
    openDialog: IPC_CHANNELS.SYSTEM_OPEN_DIALOG,
    openAttachmentDialog: IPC_CHANNELS.SYSTEM_OPEN_ATTACHMENT_DIALOG,
    getPath: IPC_CHANNELS.SYSTEM_GET_PATH,
    pathKind: IPC_CHANNELS.SYSTEM_PATH_KIND,
    isPreviewOutdated: IPC_CHANNELS.SYSTEM_PREVIEW_OUTDATED,
    openExternal: IPC_CHANNELS.SYSTEM_OPEN_EXTERNAL,
    getVersion: IPC_CHANNELS.SYSTEM_GET_VERSION,
  },
  activity: {
    getStats: IPC_CHANNELS.ACTIVITY_GET_STATS,
  },
  workflows: {
    list: IPC_CHANNELS.WORKFLOW_LIST,
    getRun: IPC_CHANNELS.WORKFLOW_GET_RUN,
    control: IPC_CHANNELS.WORKFLOW_CONTROL,
    setPersistAgentSessions: IPC_CHANNELS.WORKFLOW_SET_PERSISTENCE,
  },
  subagents: {
    list: IPC_CHANNELS.SUBAGENT_LIST,
    getTranscript: IPC_CHANNELS.SUBAGENT_GET_TRANSCRIPT,
  },
  diagnostics: {
    get: IPC_CHANNELS.DIAGNOSTICS_GET,
  },
  team: {
    get: IPC_CHANNELS.TEAM_SETTINGS_GET,
    save: IPC_CHANNELS.TEAM_SETTINGS_SAVE,
    openRoot: IPC_CHANNELS.TEAM_OPEN_ROOT,
    packageStatus: IPC_CHANNELS.TEAM_PACKAGE_STATUS,
    installPackage: IPC_CHANNELS.TEAM_PACKAGE_INSTALL,
    checkPackageUpdate: IPC_CHANNELS.TEAM_PACKAGE_CHECK,
    upgradePackage: IPC_CHANNELS.TEAM_PACKAGE_UPGRADE,
    onPackageStatus: IPC_CHANNELS.EVENT_TEAM_PACKAGE,
  },
  askUser: {
    list: IPC_CHANNELS.ASK_USER_LIST,
    answer: IPC_CHANNELS.ASK_USER_ANSWER,
    dismiss: IPC_CHANNELS.ASK_USER_DISMISS,
    onPending: IPC_CHANNELS.EVENT_ASK_USER,
  },
  teamRoles: {
    list: IPC_CHANNELS.TEAM_ROLES_LIST,
    save: IPC_CHANNELS.TEAM_ROLES_SAVE,
    remove: IPC_CHANNELS.TEAM_ROLES_DELETE,
    listModels: IPC_CHANNELS.TEAM_ROLES_LIST_MODELS,
    openFolder: IPC_CHANNELS.TEAM_ROLES_OPEN_FOLDER,
    importFromFile: IPC_CHANNELS.TEAM_ROLES_IMPORT,
    exportToFile: IPC_CHANNELS.TEAM_ROLES_EXPORT,
    promptLibrary: IPC_CHANNELS.TEAM_ROLES_PROMPT_LIBRARY,
    importPrompt: IPC_CHANNELS.TEAM_ROLES_IMPORT_PROMPT,
  },
  teamSquads: {
    list: IPC_CHANNELS.TEAM_SQUADS_LIST,
    save: IPC_CHANNELS.TEAM_SQUADS_SAVE,
    remove: IPC_CHANNELS.TEAM_SQUADS_DELETE,
    openFolder: IPC_CHANNELS.TEAM_SQUADS_OPEN_FOLDER,
  },
  teamActive: {
    get: IPC_CHANNELS.TEAM_ACTIVE_GET,
    start: IPC_CHANNELS.TEAM_ACTIVE_START,
    stop: IPC_CHANNELS.TEAM_ACTIVE_STOP,
    getTranscript: IPC_CHANNELS.TEAM_MEMBER_TRANSCRIPT,
    getSessionTasks: IPC_CHANNELS.TEAM_SESSION_TASKS,
    onChanged: IPC_CHANNELS.EVENT_TEAM_ACTIVE,
  },
  updates: {
    check: IPC_CHANNELS.UPDATE_CHECK,
  },
  terminal: {
    start: IPC_CHANNELS.TERMINAL_START,
    input: IPC_CHANNELS.TERMINAL_INPUT,
    resize: IPC_CHANNELS.TERMINAL_RESIZE,
    acknowledge: IPC_CHANNELS.TERMINAL_ACKNOWLEDGE,
    stop: IPC_CHANNELS.TERMINAL_STOP,
    onData: IPC_CHANNELS.EVENT_TERMINAL_DATA,
    onExit: IPC_CHANNELS.EVENT_TERMINAL_EXIT,
  },
  ui: {
    respondSelect: IPC_CHANNELS.UI_SELECT_RESPONSE,
    respondConfirm: IPC_CHANNELS.UI_CONFIRM_RESPONSE,
    respondInput: IPC_CHANNELS.UI_INPUT_RESPONSE,
    respondEditor: IPC_CHANNELS.UI_EDITOR_RESPONSE,
    flushPendingPrompts: IPC_CHANNELS.UI_PENDING_FLUSH,
    getPendingPrompts: IPC_CHANNELS.UI_PENDING_GET,
  },
} as const satisfies Record<string, Record<string, RequestChannel | PushChannel>>

/**
 * These subscriptions stand directly on `window.vellDesktop`, beside the groups, so a name here
 * must not be the same as a group's name. `as const` keeps the literal type of each channel, which
 * Subscribe needs to look up the payload. `satisfies` then refuses a request channel without
 * widening those literals, as a plain type annotation would.
 */
export const BRIDGE_EVENTS = {
  onEvent: IPC_CHANNELS.EVENT_VELL,
  onPendingPrompts: IPC_CHANNELS.EVENT_PENDING_PROMPTS,
  onWorkspaceActivity: IPC_CHANNELS.EVENT_WORKSPACE_ACTIVITY,
  onSessionRuntime: IPC_CHANNELS.EVENT_SESSION_RUNTIME,
  onTeamMemberEvent: IPC_CHANNELS.EVENT_TEAM_MEMBER,
  onActivateWorkspace: IPC_CHANNELS.EVENT_ACTIVATE_WORKSPACE,
  onFileChange: IPC_CHANNELS.EVENT_FILE_CHANGE,
} as const satisfies Record<string, PushChannel>

/**
 * Ends the one subscription that returned it. The types here offer no other way to detach a
 * callback, so a subscriber that may go away before the page does has to keep this function and
 * call it.
 */
export type Unsubscribe = () => void

/**
 * A push whose payload is null calls back without an argument: 'event:voice-shortcut' takes `() =>
 * void`, while 'event:ask-user' takes `(payload: AskUserReport) => void`. The condition tests the
 * payload as a whole and does not split a union, so 'event:vell' gets one callback that must
 * handle both AgentEvent and StatusChangeEvent.
 */
export type Subscribe<C extends PushChannel> = (
  callback: BridgePushes[C] extends null ? () => void : (payload: BridgePushes[C]) => void,
) => Unsubscribe

/**
 * Picks the method's shape from the channel's kind. 'vell:start' becomes a function with one
 * optional argument that returns Promise<VellStatus>; the promise is added here, because the
 * contract states the plain result. 'event:voice-progress' becomes a Subscribe. A message channel
 * is neither kind and would end in `never`, so a method that sends one has to be declared in
 * OwnMembers.
 */
type BridgeMethod<C> = C extends RequestChannel
  ? (...args: RequestArgs<C>) => Promise<RequestResult<C>>
  : C extends PushChannel
    ? Subscribe<C>
    : never

/**
 * The derived methods, in the same groups and under the same names as in BRIDGE_GROUPS. A new
 * method therefore needs an entry in that map and a channel in the contract, but no signature
 * here.
 */
type Groups = {
  /**
   * Mapping over the keys of the constant carries its readonly modifiers along, so page code
   * cannot assign to a group or to a derived method without a type error.
   */
  [G in keyof typeof BRIDGE_GROUPS]: {
    /**
     * The channel is looked up by group and method name, and its literal type selects the
     * signature. If the map were widened to plain channel unions, each method would accept the
     * arguments of all of them.
     */
    [M in keyof (typeof BRIDGE_GROUPS)[G]]: BridgeMethod<(typeof BRIDGE_GROUPS)[G][M]>
  }
}

/**
 * Subscribe is applied directly, without the choice in BridgeMethod, because `satisfies` on
 * BRIDGE_EVENTS admits push channels only.
 */
type Events = { [M in keyof typeof BRIDGE_EVENTS]: Subscribe<(typeof BRIDGE_EVENTS)[M]> }

/** The members that do more than pass their arguments on. */
interface OwnMembers {
  /**
   * Neither name occurs in the derived `system` group, so these two are added to it and replace
   * nothing.
   */
  system: {
    /**
     * Answers at once with a string, unlike the requests in this group, which return promises. It
     * takes the File object itself, not a name or a path.
     */
    getPathForFile: (file: File) => string
    /**
     * A plain value, not a method: it is read without a call and without awaiting anything.
     */
    platform: NodeJS.Platform
  }
  /**
   * Replaces the derived method. The contract's 'terminal:resize' takes one TerminalSize, whereas
   * the page passes two numbers. Both have the same type, so the compiler does not notice when
   * they are swapped: columns come first, as in resize(id, 80, 24).
   */
  terminal: { resize: (workspaceId: string, cols: number, rows: number) => Promise<void> }
  /**
   * Returns void and not a promise, so the page learns nothing of the outcome and has nothing to
   * await. The file name may be left out here, while the contract's 'ui:editor-dirty-set' message
   * wants a string or null, so an omitted name has to become null on the way.
   */
  ui: { setEditorDirty: (dirty: boolean, fileName?: string | null) => void }
}

/** `window.vellDesktop`, the page's only way to the main process. */
export type VellDesktop = {
  /**
   * For a group with own members, the derived member of the same name is removed before the own
   * one is added. Intersecting alone would leave terminal.resize with both signatures, and a call
   * with a size object would still compile. Groups without own members pass through unchanged.
   * onMenuAction is written out at the end because BridgePushes has no entry for menu actions from
   * which it could be derived.
   */
  [G in keyof Groups]: G extends keyof OwnMembers
    ? Omit<Groups[G], keyof OwnMembers[G]> & OwnMembers[G]
    : Groups[G]
} & Events & { onMenuAction: (callback: (action: MenuAction) => void) => Unsubscribe }

/**
 * A global declaration like this is only allowed inside a module, which the imports and exports of
 * this code make it.
 */
declare global {
  // Merges with the DOM library's own Window interface: the members declared there stay, and one
  // is added.
  interface Window {
    /**
     * Only a type: nothing here puts the object on the window. As the property is not optional,
     * the compiler asks for no check, so the object must be in place before page code reads it, or
     * the first access to a group's method throws.
     */
    vellDesktop: VellDesktop
  }
}
