import { create } from 'zustand'
import { createCouncilSlice } from './agent/council'
import { createAgentUiSlice } from './agent/dialogs'
import { createAgentSlice } from './agent/process'
import { createAgentSettingsSlice } from './agent/settings'
import { createSubagentsSlice } from './agent/subagents'
import { createTeamActionsSlice } from './agent/team-actions'
import { createTeamsSlice } from './agent/teams'
import { createChatSlice } from './chat/messages'
import { createTimelineSlice } from './chat/timeline'
import { createAgentEventsSlice } from './events/agent-events'
import { createAttachmentsSlice } from './prompts/attachments'
import { createComposerSlice } from './prompts/composer'
import { createPromptsSlice } from './prompts/send'
import { createSendQueueSlice } from './prompts/send-queue'
import { createForksSlice } from './sessions/forks'
import { createSessionMarksSlice } from './sessions/marks'
import { createSessionSlice } from './sessions/shown-session'
import { createSessionTabsSlice } from './sessions/tabs'
import { createSettingsSlice } from './settings/app-settings'
import { createModelFilesSlice } from './settings/model-files'
import { createPackagesSlice } from './settings/packages'
import { createUpdatesSlice } from './settings/updates'
import { createVoiceSlice } from './settings/voice'
import { createSessionListSlice } from './shown/list'
import type { AppStore, SetStore } from './store'
import { createConfirmSlice } from './views/confirm'
import { createNotesSlice } from './views/notes'
import { createPreviewSlice } from './views/preview'
import { createViewsSlice } from './views/views'
import { createWorkflowsSlice } from './views/workflows'
import { watchStore } from './watchers'
import { createWorkspacesSlice } from './workspaces/workspaces'

export type { AppStore } from './store'

export const useAppStore = create<AppStore>()((merge, get) => {
  const set: SetStore = (partial) =>
    merge((state) => {
      const patch = typeof partial === 'function' ? partial(state) : partial
      return altersNothing(state, patch) ? state : patch
    })
  return {
    ...createAgentSlice(set, get),
    ...createAgentEventsSlice(set, get),
    ...createAgentSettingsSlice(set, get),
    ...createAgentUiSlice(set, get),
    ...createAttachmentsSlice(set, get),
    ...createChatSlice(set, get),
    ...createComposerSlice(set, get),
    ...createConfirmSlice(set, get),
    ...createCouncilSlice(set, get),
    ...createForksSlice(set, get),
    ...createModelFilesSlice(set, get),
    ...createNotesSlice(set, get),
    ...createPackagesSlice(set, get),
    ...createPreviewSlice(set, get),
    ...createPromptsSlice(set, get),
    ...createSendQueueSlice(set, get),
    ...createSessionSlice(set, get),
    ...createSessionListSlice(set, get),
    ...createSessionMarksSlice(set, get),
    ...createSessionTabsSlice(set, get),
    ...createSettingsSlice(set, get),
    ...createSubagentsSlice(set, get),
    ...createTeamActionsSlice(set, get),
    ...createTeamsSlice(set, get),
    ...createTimelineSlice(set, get),
    ...createUpdatesSlice(set, get),
    ...createViewsSlice(set, get),
    ...createVoiceSlice(set, get),
    ...createWorkflowsSlice(set, get),
    ...createWorkspacesSlice(set, get),
  }
})

function altersNothing(state: AppStore, patch: Partial<AppStore>): boolean {
  return Object.entries(patch).every(([key, value]) =>
    Object.is(state[key as keyof AppStore], value),
  )
}

watchStore(useAppStore)
