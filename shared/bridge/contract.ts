/*
 * States, in types alone, what page and main process may say to each other. Channels are sorted by
 * direction: requests that get an answer, messages that get none, and pushes from the main
 * process. A request is written as a function whose return type is the plain result; the promise
 * is added where the page's methods are derived. The helper types at the end draw channel names,
 * arguments and results out of these interfaces. A changed entry therefore reaches the derived
 * types by itself, and code that no longer fits stops compiling.
 */
import type {
  AgentEvent,
  AgentImage,
  AgentInstallInfo,
  AgentMessage,
  AgentMessagesData,
  AgentRpcResponse,
  AgentSessionState,
  AskUserAnswer,
  AskUserReport,
  CliRunResult,
  PendingPromptCounts,
  PromptOptions,
  StatusChangeEvent,
  StreamingTextSnapshot,
  VellInstallation,
  VellStartOptions,
  VellStatus,
} from '../types/agent'
import type {
  CouncilArbiterPayload,
  CouncilArbiterResult,
  CouncilDetection,
  CouncilProgressChunk,
  CouncilRunPayload,
  CouncilRunResult,
} from '../types/council'
import type {
  AgentCommand,
  BuiltinModelsReport,
  CatalogPackage,
  ConfiguredModel,
  DiagnosticsReport,
  InstalledPackage,
  McpServerInfo,
  ModelsConfig,
  ModelsReadResult,
  ModelsWriteResult,
  PackageUpdate,
  SkillInfo,
  VerdaneStatus,
} from '../types/extensions'
import type {
  AttachmentContent,
  ChangesPlace,
  FileChangeEvent,
  FileSearchResult,
  FileTreeNode,
  GitStatusMap,
  ShownChanges,
  TerminalDataEvent,
  TerminalExitEvent,
  TerminalSize,
  TerminalStartInfo,
  Versioned,
} from '../types/files'
import type {
  BranchChangeResult,
  BranchTarget,
  CommitMessageRequest,
  CommitMessageSuggestion,
  CommitOptions,
  GitConveyorStatus,
  GitTarget,
  LinkedRepoStatus,
  LinkedTaskOptions,
  PullRequestOptions,
  PullRequestResult,
  RepoFolder,
  RepoSet,
  RepoSetDraft,
  ShipRequest,
  ShipResult,
  TrustRequest,
} from '../types/git'
import type { PermissionRule, PermissionScope, WorkspaceRulesStatus } from '../types/permissions'
import type {
  ActivityStats,
  ArchivedSessionMap,
  AutoTagCandidate,
  AutoTagMap,
  ForkPoint,
  LaunchTaskOptions,
  Note,
  NoteInput,
  SessionDeleteResult,
  SessionHistoryPage,
  SessionLineageRecord,
  SessionListEntry,
  SessionTagMap,
} from '../types/sessions'
import type { AppSettings } from '../types/settings'
import type {
  ActionResult,
  DialogResult,
  I18nEnvironment,
  OpenDialogOptions,
  PathKind,
  SystemPathName,
  UpdateInfo,
} from '../types/system'
import type {
  PromptLibraryImportReply,
  PromptLibraryReply,
  TeamActiveReport,
  TeamMemberEvent,
  TeamPackageActionResult,
  TeamPackageStatus,
  TeamRole,
  TeamRoleExportReply,
  TeamRoleImportReply,
  TeamRoleSaveRequest,
  TeamRoleSaveResult,
  TeamRolesReport,
  TeamSessionTasks,
  TeamSettings,
  TeamSettingsReport,
  TeamSquadSaveRequest,
  TeamSquadSaveResult,
  TeamSquadsReport,
  TeamStartResult,
} from '../types/teams'
import type { GalleryTheme, ThemeEntry, ThemeFile, ThemeList } from '../types/themes'
import type {
  VoiceInstallProgress,
  VoiceInstallRequest,
  VoiceSelectRequest,
  VoiceStatus,
} from '../types/voice'
import type {
  SubagentList,
  TranscriptFetchResult,
  TranscriptRef,
  WorkflowAction,
  WorkflowControlResult,
  WorkflowRun,
  WorkflowRunDetail,
} from '../types/workflows'
import type {
  CreateTabOptions,
  SessionRuntimeCloseResult,
  SessionRuntimeInfo,
  Workspace,
  WorkspaceActivationIntent,
  WorkspaceActivityMap,
  WorkspaceRemoveResult,
} from '../types/workspace'

/** What the page may ask, by channel. Page, bridge, handlers and test doubles derive from this. */
export interface BridgeRequests {
  'vell:start': (options?: VellStartOptions | null) => VellStatus
  'vell:stop': () => VellStatus
  'vell:restart': (options?: VellStartOptions | null) => VellStatus
  'vell:status': () => VellStatus
  'vell:agent-info': () => AgentInstallInfo
  'vell:detect-installations': (options?: { force?: boolean }) => {
    /**
     * The list comes wrapped in an object, unlike the bare arrays of 'skills:list' or
     * 'notes:list', so the caller reads `.installations` from the result. Both the options and the
     * `force` in them may be left out.
     */
    installations: VellInstallation[]
  }

  'vell:prompt': (message: string, options?: PromptOptions) => AgentRpcResponse
  'vell:steer': (message: string, images?: AgentImage[]) => AgentRpcResponse
  'vell:follow-up': (message: string) => AgentRpcResponse
  'vell:abort': () => AgentRpcResponse | { success: true }
  'vell:bash': (command: string) => AgentRpcResponse
  'vell:abort-bash': () => AgentRpcResponse

  'session:new': () => SessionRuntimeInfo
  'session:launch-task': (options: LaunchTaskOptions) => SessionRuntimeInfo
  'session:close-runtime': (runtimeId: string) => SessionRuntimeCloseResult | null
  /** Whether its agent runs something beside the conversation; nothing is pushed about that. */
  'session:has-background-work': (runtimeId: string) => boolean
  'session:switch': (sessionPath: string, cwd?: string) => SessionRuntimeInfo
  'session:list-runtimes': () => SessionRuntimeInfo[]
  'session:fork': (entryId?: string) => AgentRpcResponse
  'session:clone': () => AgentRpcResponse | { success: false; error: string }
  'session:list': (cwd?: string) => SessionListEntry[]
  'session:list-all': (cwd?: string) => SessionListEntry[]
  'session:resume-target': (cwd: string) => string | null
  'session:get-state': () => AgentRpcResponse<AgentSessionState> | null
  'session:get-messages': () => AgentRpcResponse<AgentMessagesData> | null
  'session:get-history': (page?: number) => SessionHistoryPage | null
  /** Of the whole session: its calls with short arguments only, and which of them failed. */
  'session:get-tool-calls': () => AgentMessage[]
  'session:export-markdown': () => DialogResult<{ path: string }>
  'session:get-stats': () => AgentRpcResponse | null
  'session:set-name': (name: string) => AgentRpcResponse
  'session:export-html': (outputPath?: string) => AgentRpcResponse
  'session:get-fork-messages': () => ForkPoint[]
  'session:get-streaming-text': () => StreamingTextSnapshot | null
  'session:get-lineage': () => SessionLineageRecord[]
  'session:compact': (customInstructions?: string) => AgentRpcResponse
  'session:delete': (sessionPath: string) => SessionDeleteResult
  'session:archive': (sessionId: string) => ArchivedSessionMap
  'session:unarchive': (sessionId: string) => ArchivedSessionMap
  'session:list-archived': () => ArchivedSessionMap

  'model:set': (provider: string, modelId: string) => AgentRpcResponse
  'model:cycle': () => AgentRpcResponse
  'model:list-available': () => AgentRpcResponse
  'thinking:set-level': (level: string) => AgentRpcResponse
  'thinking:cycle-level': () => AgentRpcResponse

  'settings:get-all': () => AppSettings
  /** `failedEffects` tells what could not follow the settings, which are saved all the same. */
  'settings:save': (settings: Partial<AppSettings>) => AppSettings & { failedEffects?: string[] }
  'i18n:get-environment': () => I18nEnvironment

  /** The workspace's rules are those of the named folder, else of the active workspace. */
  'permission-rules:get': (
    scope: PermissionScope,
    folder?: string,
  ) => ActionResult<{ rules: PermissionRule[]; exists: boolean }>
  /** `basis` is what the file held when the editing began: what has come into it since stays. */
  'permission-rules:set': (
    scope: PermissionScope,
    rules: PermissionRule[],
    folder?: string,
    basis?: PermissionRule[],
  ) => ActionResult
  'permission-rules:import': () => DialogResult<{ rules: PermissionRule[] }>
  'permission-rules:export': (rules: PermissionRule[]) => DialogResult
  /** Of the active workspace, or of the folder that the panels show: a linked task has several. */
  'permission-rules:workspace-status': (ofPanels?: boolean) => WorkspaceRulesStatus
  'permission-rules:remove-workspace': (folder?: string) => ActionResult
  /** Of the active workspace, unless the folder of a workspace or of a repository in one is named. */
  'permission-rules:set-workspace-trust': (
    trusted: boolean,
    folder?: string,
  ) => WorkspaceRulesStatus

  'themes:list': () => ThemeList
  'themes:save': (file: ThemeFile, existingId?: string) => { id: string }
  'themes:delete': (id: string) => void
  'themes:install-from-url': (url: string) => ActionResult<{ theme: ThemeEntry }>
  'themes:export': (file: ThemeFile) => DialogResult
  'themes:import': () => DialogResult<{ theme: ThemeEntry }>
  'themes:gallery-list': () => ActionResult<{ themes: GalleryTheme[] }>
  'themes:gallery-image': (url: string) => ActionResult<{ dataUri: string }>
  'themes:set-window-background': (color: string) => void

  'workspace:list': () => Workspace[]
  'workspace:create': (name: string, path: string) => Workspace
  'workspace:remove': (workspaceId: string) => WorkspaceRemoveResult
  'workspace:rename': (workspaceId: string, name: string) => void
  /** Answers the workspace that has the folder already, and then changes nothing. */
  'workspace:change-path': (workspaceId: string, newPath: string) => Workspace | null
  'workspace:path-exists': () => boolean
  'workspace:set-active': (workspaceId: string) => Workspace
  'workspace:get-active': () => Workspace | null
  'workspace:start-vell': (workspaceId: string, options?: VellStartOptions | null) => VellStatus
  'workspace:stop-vell': (workspaceId: string) => VellStatus
  'workspace:create-tab': (options?: CreateTabOptions) => Workspace
  'workspace:activity': () => WorkspaceActivityMap
  'workspace:take-pending-activation': () => WorkspaceActivationIntent | null

  'repo-set:list': () => RepoSet[]
  'repo-set:save': (draft: RepoSetDraft) => RepoSet
  'repo-set:delete': (id: string) => void
  'repo-set:inspect-folder': (path: string) => RepoFolder
  'linked-task:create': (options: LinkedTaskOptions) => Workspace
  'linked-task:add-repo': (workspaceId: string, path: string) => Workspace
  'linked-task:focus-repo': (workspaceId: string, name: string) => void
  'linked-task:status': (workspaceId: string) => LinkedRepoStatus[]
  'linked-task:ship': (workspaceId: string, request: ShipRequest) => ShipResult

  'package:list-installed': () => InstalledPackage[]
  'package:install': (spec: string) => CliRunResult
  'package:remove': (spec: string) => CliRunResult
  'package:update': (spec: string) => CliRunResult
  'package:update-all': () => CliRunResult
  'package:check-updates': () => PackageUpdate[]
  'package:catalog-fetch': (query?: string) => CatalogPackage[]

  'models:read': () => ModelsReadResult
  /** Refused when the file no longer holds what the edited one was read from. */
  'models:write': (
    config: ModelsConfig,
    engine: 'vell' | 'qor',
    basis: ModelsConfig,
  ) => ModelsWriteResult
  'models:builtin-read': (force?: boolean) => BuiltinModelsReport

  'council:detect': () => CouncilDetection
  'council:run-consultants': (payload: CouncilRunPayload) => CouncilRunResult
  'council:arbiter': (payload: CouncilArbiterPayload) => CouncilArbiterResult

  'voice:status': () => VoiceStatus
  'voice:install': (request: VoiceInstallRequest) => VoiceStatus
  'voice:cancel': () => void
  'voice:remove': (modelId: string) => VoiceStatus
  'voice:select': (request: VoiceSelectRequest) => VoiceStatus

  'verdane:status': () => VerdaneStatus
  'verdane:save-key': (key: string) => { ok: true; status: VerdaneStatus } | { ok: false }
  'verdane:clear-key': () => VerdaneStatus
  'verdane:install-skill': () => VerdaneStatus
  'verdane:remove-skill': () => VerdaneStatus

  'skills:list': () => SkillInfo[]
  'skills:read': (filePath: string) => string
  'commands:list': () => AgentCommand[]
  'mcp:servers-list': () => McpServerInfo[]

  'tag:get': (sessionId: string) => string[]
  'tag:set': (sessionId: string, tags: string[]) => string[]
  'tag:add': (sessionId: string, tag: string) => string[]
  'tag:remove': (sessionId: string, tag: string) => string[]
  'tag:get-all': () => SessionTagMap
  'tag:get-all-used': () => string[]
  'tag:auto-get-all': () => AutoTagMap
  'tag:auto-ensure': (sessions: AutoTagCandidate[]) => AutoTagMap
  'tag:auto-remove': (sessionId: string) => void

  'git:conveyor-status': (workspaceId?: string) => GitConveyorStatus
  'git:trust-request': (workspaceId: string) => TrustRequest | null
  'git:commit-message-generate': (
    target: GitTarget,
    request: CommitMessageRequest,
  ) => CommitMessageSuggestion
  'git:local-branches': () => string[]
  'git:switch-branch': (target: GitTarget, branch: string) => BranchChangeResult
  'git:create-branch': (target: GitTarget, name: string) => BranchChangeResult
  'git:conveyor-commit': (target: BranchTarget, options: CommitOptions) => GitConveyorStatus
  'git:conveyor-push': (target: BranchTarget, destination: string) => GitConveyorStatus
  'git:conveyor-create-pr': (target: BranchTarget, options: PullRequestOptions) => PullRequestResult

  'notes:list': () => Note[]
  'notes:create': (input: NoteInput) => Note
  'notes:update': (id: string, patch: Partial<NoteInput>) => Note
  'notes:remove': (id: string) => void

  'file:tree': (maxDepth?: number) => FileTreeNode
  /** A field that searches while somebody types gives its id: each search ends the one before. */
  'file:search': (query: string, fieldId?: string) => FileSearchResult[]
  'file:search-content': (query: string, fieldId?: string) => FileSearchResult[]
  'file:read': (path: string) => string
  'file:read-attachment': (path: string) => AttachmentContent
  'file:write': (path: string, content: string) => { ok: true }
  'file:diff': (filePath?: string) => string
  'file:staged-diff': (filePath?: string) => string
  'file:shown-changes': (
    isStaged: boolean,
    known?: string,
    workspaceId?: string,
  ) => Versioned<ShownChanges> & ChangesPlace
  'file:discard-diff': (target: GitTarget, patches: string[]) => void
  'file:watch-demand': (demanded: boolean) => { watching: boolean }
  'git:status': (workspaceId?: string) => GitStatusMap
  'git:status-changes': (known?: string, workspaceId?: string) => Versioned<GitStatusMap>
  'git:branch': () => string | null
  'git:prefix': (workspaceId?: string) => string

  'system:open-dialog': (options?: OpenDialogOptions) => string | null
  'system:open-attachment-dialog': (options?: OpenDialogOptions) => string[]
  'system:get-path': (name: SystemPathName) => string
  'system:path-kind': (path: string) => PathKind
  /** Told once: the preview is then to be loaded again. */
  'system:preview-outdated': () => boolean
  'system:open-external': (url: string) => void
  'system:get-version': () => string
  'activity:get-stats': () => ActivityStats

  'workflow:list': () => WorkflowRun[]
  'workflow:get-run': (workspaceId: string, runId: string) => WorkflowRunDetail
  'workflow:control': (
    workspaceId: string,
    runId: string,
    action: WorkflowAction,
  ) => WorkflowControlResult
  'workflow:set-persistence': (enabled: boolean) => void
  'subagent:list': (runtimeId: string) => SubagentList
  'subagent:get-transcript': (
    runtimeId: string,
    ref: TranscriptRef,
    cursor: number,
  ) => TranscriptFetchResult
  'diagnostics:get': () => DiagnosticsReport

  'team:get': () => TeamSettingsReport
  'team:save': (settings: TeamSettings) => TeamSettingsReport
  'team:open-root': () => string
  'team-package:status': () => TeamPackageStatus
  'team-package:install': () => TeamPackageActionResult
  'team-package:check': () => TeamPackageStatus
  'team-package:upgrade': () => TeamPackageActionResult

  'ask-user:list': () => AskUserReport
  'ask-user:answer': (request: {
    /**
     * The id travels in one object with the answer, while 'ask-user:dismiss' takes a bare id as
     * its argument. The two calls are therefore not interchangeable in shape, although both name
     * their target by a string.
     */
    id: string
    /**
     * Required even when nothing was selected: an answer given only in words is { id, selected:
     * [], other: 'text' }. The type sets no upper limit, so a handler has to expect several
     * entries as well as none.
     */
    selected: string[]
    /**
     * May be missing, null or a string. A test against undefined alone lets null through, and a
     * test for truth also drops the empty string, so the reader has to choose which of these count
     * as no text.
     */
    other?: string | null
  }) => AskUserAnswer
  'ask-user:dismiss': (id: string) => AskUserReport

  'team-roles:list': () => TeamRolesReport
  'team-roles:save': (request: TeamRoleSaveRequest) => TeamRoleSaveResult
  'team-roles:delete': (id: string) => TeamRolesReport
  'team-roles:list-models': () => ConfiguredModel[]
  'team-roles:open-folder': (id?: string) => string
  'team-roles:import': () => TeamRoleImportReply
  'team-roles:export': (request: { role: TeamRole; prompt?: string }) => TeamRoleExportReply
  'team-roles:prompt-library': (force?: boolean) => PromptLibraryReply
  'team-roles:import-prompt': (id: string) => PromptLibraryImportReply

  'team-squads:list': () => TeamSquadsReport
  'team-squads:save': (request: TeamSquadSaveRequest) => TeamSquadSaveResult
  'team-squads:delete': (id: string) => TeamSquadsReport
  'team-squads:open-folder': (id?: string) => string

  'team-active:get': () => TeamActiveReport
  'team-active:start': (request: { runtimeId: string; squadId: string }) => TeamStartResult
  'team-active:stop': (runtimeId: string) => TeamActiveReport
  'team-active:member-transcript': (runtimeId: string, memberName: string) => TranscriptFetchResult
  'team-active:session-tasks': (runtimeId: string) => TeamSessionTasks

  'update:check': () => UpdateInfo

  'terminal:start': (workspaceId: string, options?: TerminalSize) => TerminalStartInfo
  'terminal:input': (workspaceId: string, data: string) => void
  'terminal:resize': (workspaceId: string, size: TerminalSize) => void
  /** How many characters of output the page has drawn since it last said so. */
  'terminal:acknowledge': (workspaceId: string, length: number) => void
  'terminal:stop': (workspaceId: string) => void

  'ui:select-response': (id: string, value: string) => void
  'ui:confirm-response': (id: string, confirmed: boolean) => void
  'ui:input-response': (id: string, value: string) => void
  'ui:editor-response': (id: string, value: string) => void
  'ui:pending-flush': (workspaceId: string) => void
  'ui:pending-get': () => PendingPromptCounts
}

/** Sent by the page without an answer. */
export interface BridgeMessages {
  'ui:editor-dirty-set': (dirty: boolean, fileName: string | null) => void
}

/** What the main process sends to every window, by channel. */
export interface BridgePushes {
  'event:vell': AgentEvent | StatusChangeEvent
  'event:pending-prompts': PendingPromptCounts
  'event:workspace-activity': WorkspaceActivityMap
  'event:session-runtime': SessionRuntimeInfo
  'event:team-member': TeamMemberEvent
  'event:activate-workspace': WorkspaceActivationIntent
  'event:file-change': FileChangeEvent
  'event:terminal-data': TerminalDataEvent
  'event:terminal-exit': TerminalExitEvent
  'event:council-progress': CouncilProgressChunk
  'event:voice-progress': VoiceInstallProgress
  'event:voice-shortcut': null
  'event:team-package': TeamPackageStatus
  'event:ask-user': AskUserReport
  'event:team-active': TeamActiveReport
}

/**
 * The names of all channels that get an answer. BRIDGE_GROUPS is checked against this union, so
 * removing or renaming an entry in BridgeRequests turns a map entry that still uses the old name
 * into a type error. The check does not work the other way round: a channel that is added to the
 * interface but to no group compiles, and the page simply has no derived method for it.
 */
export type RequestChannel = keyof BridgeRequests
/**
 * Kept apart from the requests because there is no result to wait for. RequestArgs and
 * RequestResult do not accept these names, and neither do the channel maps of the bridge, so a
 * method that sends a message needs a signature written by hand.
 */
export type MessageChannel = keyof BridgeMessages
/**
 * The names of what the main process sends unasked. They must stay distinct from the request
 * names: BridgeMethod tests for a request first, so a name present in both interfaces would become
 * a request method, and the page could not subscribe to it through a group.
 */
export type PushChannel = keyof BridgePushes

/**
 * The arguments as a tuple that keeps names and optional marks: 'terminal:input' gives
 * [workspaceId: string, data: string], 'vell:stop' gives [], and 'vell:start' gives a tuple whose
 * one element may be left out. Spread into a rest parameter, it yields the same signature as the
 * entry in BridgeRequests.
 */
export type RequestArgs<C extends RequestChannel> = Parameters<BridgeRequests[C]>
/**
 * The result as it is once it has arrived, without a promise around it; code that answers or
 * awaits a request has to add or remove the promise itself. Unions stay whole: the result for
 * 'session:get-state' includes null, which the caller must handle, and the one for 'session:clone'
 * includes an object with success false, so a failure can arrive as a value and not only as a
 * rejected promise.
 */
export type RequestResult<C extends RequestChannel> = ReturnType<BridgeRequests[C]>

/**
 * The type parameter ties the payload to the channel: with 'event:terminal-data' only a
 * TerminalDataEvent is accepted. Two independent unions would let any payload go out on any
 * channel. The payload cannot be left out, so 'event:voice-shortcut' is sent with an explicit
 * null, although its subscribers are typed to receive no argument. The result is void: the sender
 * is not told whether a window received the push or what it did with it.
 */
export type Broadcast = <C extends PushChannel>(channel: C, payload: BridgePushes[C]) => void
