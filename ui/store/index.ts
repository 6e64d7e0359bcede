import { create } from 'zustand'
import { createAgentSlice } from './agent'
import { createAgentEventsSlice } from './agent-events'
import { createAgentSettingsSlice } from './agent-settings'
import { createAgentUiSlice } from './agent-ui'
import { createAttachmentsSlice } from './attachments'
import { createChatSlice } from './chat'
import { createComposerSlice } from './composer'
import { createConfirmSlice } from './confirm'
import { createCouncilSlice } from './council'
import { createForksSlice } from './forks'
import { createModelFilesSlice } from './model-files'
import { createNotesSlice } from './notes'
import { createPackagesSlice } from './packages'
import { createPreviewSlice } from './preview'
import { createPromptsSlice } from './prompts'
import { createSendQueueSlice } from './send-queue'
import { createSessionSlice } from './session'
import { createSessionListSlice } from './session-list'
import { createSessionMarksSlice } from './session-marks'
import { createSessionTabsSlice } from './session-tabs'
import { createSettingsSlice } from './settings'
import type { AppStore, SetStore } from './store'
import { createSubagentsSlice } from './subagents'
import { createTeamsSlice } from './teams'
import { createTimelineSlice } from './timeline'
import { createUpdatesSlice } from './updates'
import { createViewsSlice } from './views'
import { watchStore } from './watchers'
import { createWorkflowsSlice } from './workflows'
import { createWorkspacesSlice } from './workspaces'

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
    ...createTeamsSlice(set, get),
    ...createTimelineSlice(set, get),
    ...createUpdatesSlice(set, get),
    ...createViewsSlice(set, get),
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
