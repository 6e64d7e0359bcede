import type { StoreApi } from 'zustand'
import { backfillStreamingText } from './chat/streamed-text'
import { noteTurnStart } from './chat/turn-activity'
import { isSessionOnItsWay, withTurnAwaited } from './prompts/queued'
import { startWithQueued } from './prompts/send-queue'
import type { AppStore } from './store'

/** What follows from a change of state, wherever it was made. */
export function watchStore(
  store: Pick<StoreApi<AppStore>, 'subscribe' | 'setState' | 'getState'>,
): void {
  store.subscribe((state, previous) => {
    if (state.editorDirty !== previous.editorDirty) {
      const { editorDirty, previewTarget } = state
      window.vellDesktop.ui.setEditorDirty(
        editorDirty,
        editorDirty ? (previewTarget?.name ?? null) : null,
      )
    }
    if (state.isStreaming && !previous.isStreaming) {
      noteTurnStart()
      store.setState((now) => ({ sendQueues: withTurnAwaited(now) }))
    }
    if (state.reattachedMidTurn && !previous.reattachedMidTurn) {
      void backfillStreamingText(store.setState, store.getState)
    }
    if (isSessionOnItsWay(previous) && !isSessionOnItsWay(state)) {
      // Whoever made this change may go on to load the history, which comes first.
      queueMicrotask(() => startWithQueued(store.setState, store.getState))
    }
    if (modelsSourceChanged(state, previous)) void state.loadCustomModels()
    if (hasAgentInView(state, previous)) {
      void state.loadCommands()
      void state.loadSkills()
    }
    // Neither outlives the chat's being shown.
    if (state.currentView !== 'chat' && (state.composerFocusRequested || state.modelPickerOpen)) {
      store.setState({ composerFocusRequested: false, modelPickerOpen: false })
    }
  })
}

/** Each agent has commands and skills of its own. */
const hasAgentInView = (state: AppStore, previous: AppStore): boolean =>
  state.vellStatus === 'running' &&
  (previous.vellStatus !== 'running' ||
    state.activeSessionRuntimeId !== previous.activeSessionRuntimeId)

function modelsSourceChanged(state: AppStore, previous: AppStore): boolean {
  return (
    state.activeWorkspace?.id !== previous.activeWorkspace?.id ||
    state.activeSessionRuntimeId !== previous.activeSessionRuntimeId ||
    state.vellEngine !== previous.vellEngine ||
    state.settings?.vellEngine !== previous.settings?.vellEngine ||
    state.settings?.vellExecutablePath !== previous.settings?.vellExecutablePath
  )
}
