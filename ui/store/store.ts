import type { CouncilSlice } from './agent/council'
import type { AgentUiSlice } from './agent/dialogs'
import type { AgentSlice } from './agent/process'
import type { AgentSettingsSlice } from './agent/settings'
import type { SubagentsSlice } from './agent/subagents'
import type { TeamActionsSlice } from './agent/team-actions'
import type { TeamsSlice } from './agent/teams'
import type { ChatSlice } from './chat/messages'
import type { TimelineSlice } from './chat/timeline'
import type { AgentEventsSlice } from './events/agent-events'
import type { AttachmentsSlice } from './prompts/attachments'
import type { ComposerSlice } from './prompts/composer'
import type { PromptsSlice } from './prompts/send'
import type { SendQueueSlice } from './prompts/send-queue'
import type { ForksSlice } from './sessions/forks'
import type { SessionMarksSlice } from './sessions/marks'
import type { SessionSlice } from './sessions/shown-session'
import type { SessionTabsSlice } from './sessions/tabs'
import type { SettingsSlice } from './settings/app-settings'
import type { ModelFilesSlice } from './settings/model-files'
import type { PackagesSlice } from './settings/packages'
import type { UpdatesSlice } from './settings/updates'
import type { VoiceSlice } from './settings/voice'
import type { SessionListSlice } from './shown/list'
import type { ConfirmSlice } from './views/confirm'
import type { NotesSlice } from './views/notes'
import type { PreviewSlice } from './views/preview'
import type { ViewsSlice } from './views/views'
import type { WorkflowsSlice } from './views/workflows'
import type { WorkspacesSlice } from './workspaces/workspaces'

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
    TeamActionsSlice &
    TeamsSlice &
    TimelineSlice &
    UpdatesSlice &
    ViewsSlice &
    VoiceSlice &
    WorkflowsSlice &
    WorkspacesSlice
>

/** Merges the given fields; a patch that alters nothing notifies nobody. */
export type SetStore = (
  partial: Partial<AppStore> | ((state: AppStore) => Partial<AppStore>),
) => void
export type GetStore = () => AppStore
export type Slice<Part> = (set: SetStore, get: GetStore) => Part
