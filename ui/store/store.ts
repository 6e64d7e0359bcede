import type { AgentSlice } from './agent'
import type { AgentEventsSlice } from './agent-events'
import type { AgentSettingsSlice } from './agent-settings'
import type { AgentUiSlice } from './agent-ui'
import type { AttachmentsSlice } from './attachments'
import type { ChatSlice } from './chat'
import type { ComposerSlice } from './composer'
import type { ConfirmSlice } from './confirm'
import type { CouncilSlice } from './council'
import type { ForksSlice } from './forks'
import type { ModelFilesSlice } from './model-files'
import type { NotesSlice } from './notes'
import type { PackagesSlice } from './packages'
import type { PreviewSlice } from './preview'
import type { PromptsSlice } from './prompts'
import type { SendQueueSlice } from './send-queue'
import type { SessionSlice } from './session'
import type { SessionListSlice } from './session-list'
import type { SessionMarksSlice } from './session-marks'
import type { SessionTabsSlice } from './session-tabs'
import type { SettingsSlice } from './settings'
import type { SubagentsSlice } from './subagents'
import type { TeamsSlice } from './teams'
import type { TimelineSlice } from './timeline'
import type { UpdatesSlice } from './updates'
import type { ViewsSlice } from './views'
import type { WorkflowsSlice } from './workflows'
import type { WorkspacesSlice } from './workspaces'

/** All that the page knows, and the actions that change it. */
export type AppStore = Readonly<
  AgentSlice &
    AgentEventsSlice &
    AgentSettingsSlice &
    AgentUiSlice &
    AttachmentsSlice &
    ChatSlice &
    ComposerSlice &
    ConfirmSlice &
    CouncilSlice &
    ForksSlice &
    ModelFilesSlice &
    NotesSlice &
    PackagesSlice &
    PreviewSlice &
    PromptsSlice &
    SendQueueSlice &
    SessionSlice &
    SessionListSlice &
    SessionMarksSlice &
    SessionTabsSlice &
    SettingsSlice &
    SubagentsSlice &
    TeamsSlice &
    TimelineSlice &
    UpdatesSlice &
    ViewsSlice &
    WorkflowsSlice &
    WorkspacesSlice
>

/** Merges the given fields; a patch that alters nothing notifies nobody. */
export type SetStore = (
  partial: Partial<AppStore> | ((state: AppStore) => Partial<AppStore>),
) => void
export type GetStore = () => AppStore
export type Slice<Part> = (set: SetStore, get: GetStore) => Part
