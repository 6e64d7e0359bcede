/*
 * Frames the workflow panel and decides which of its views is seen. The scope from the app store
 * picks the runs, and a viewer store of the panel's own holds the open run and step. A step covers
 * its run, a run covers the list, and the list stays mounted underneath. While the panel is
 * mounted, polling refreshes the list first and the open run after it. Another session or project
 * sends the viewer back to the list.
 */
import './workflows.css'
import { LoaderCircle, Maximize2, Minimize2, RefreshCw, Workflow, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { canAbortRun } from '../../../shared/workflows/run-rules'
import { FileLinks } from '../../chat/markdown/elements'
import { IconButton } from '../../controls/icon-button'
import { pollWhileSeen } from '../../controls/poll-while-seen'
import { type Translate, useTranslation } from '../../i18n'
import { isImeComposing } from '../../shortcuts'
import { useAppStore } from '../../store'
import { useCloseOnOutsidePress, usePanelFocus } from './panel-hooks'
import { RunDetail } from './run-detail'
import { RunList } from './run-list'
import { createRunViewer, type RunViewer } from './run-viewer'
import { AgentTranscript } from './steps/agent-transcript'
import { type RunScope, useRunScope } from './use-run-scope'

const POLL_MS = 900

/**
 * Both look the store up at the time of the call, so they are constants that effects and handlers
 * can use without listing them as dependencies.
 */
const refreshList = () => useAppStore.getState().refreshWorkflowRuns()
const close = () => useAppStore.getState().setWorkflowPanelOpen(false)

/** The runs, one run, or one of its steps: over the window, or in place of the current view. */
export function WorkflowNavigator({ embedded = false }: { embedded?: boolean }) {
  const { t } = useTranslation()
  const scope = useRunScope()
  const viewer = useRunViewer(scope)
  const { detail, agent, isLoading } = viewer
  const [isMaximized, setMaximized] = useState(false)
  const panel = useRef<HTMLElement>(null)
  // A file opens beside the chat, and is looked for in the shown project.
  const linksFiles = useAppStore(
    ({ activeWorkspace }) => !embedded && activeWorkspace?.id === detail?.workspaceId,
  )
  // The order matters, because a chosen step always has its run set as well. Opening a run clears
  // both and gives "loading", and if the request fails, this falls back to "list".
  const level = agent ? 'step' : detail ? 'run' : isLoading ? 'loading' : 'list'
  useCloseOnOutsidePress(panel, embedded, close)
  usePanelFocus(panel, level)

  const [title, subtitle] = headings(viewer, scope, t)
  // Embedded wins over maximized, which can only be switched in the floating panel.
  const placement = embedded ? 'embedded' : isMaximized ? 'floating workflow-maximized' : 'floating'
  return (
    <section
      ref={panel}
      className={`workflow-panel workflow-${placement}`}
      aria-label={t('common.workflowRuns')}
      tabIndex={-1}
      onKeyDown={closeOnEscape}
    >
      <div className="workflow-head workflow-line">
        <Workflow className="workflow-tone workflow-accent" />
        <div className="workflow-lines">
          <h1 className="truncate">{title}</h1>
          <span className="truncate muted small">{subtitle}</span>
        </div>
        {!detail && (
          <IconButton title={t('workflows.panel.refreshAriaLabel')} onClick={refreshList}>
            <RefreshCw />
          </IconButton>
        )}
        {!embedded && (
          <IconButton
            title={t(`workflows.panel.${isMaximized ? 'restore' : 'maximize'}AriaLabel`)}
            aria-pressed={isMaximized}
            onClick={() => setMaximized(!isMaximized)}
          >
            {isMaximized ? <Minimize2 /> : <Maximize2 />}
          </IconButton>
        )}
        <IconButton title={t('workflows.panel.closeAriaLabel')} onClick={close}>
          <X />
        </IconButton>
      </div>
      <FileLinks value={linksFiles}>
        {agent && <AgentTranscript agent={agent} onBack={() => viewer.select(null)} />}
        {detail && !agent && (
          <RunDetail
            run={detail}
            onBack={viewer.leave}
            onRefresh={viewer.refresh}
            onSelectAgent={viewer.select}
          />
        )}
      </FileLinks>
      {isLoading && (
        <p role="status" className="workflow-empty muted">
          <LoaderCircle className="spinning" />
          {t('workflows.panel.loading')}
        </p>
      )}
      <RunList scope={scope} hidden={level !== 'list'} onOpen={viewer.open} />
    </section>
  )
}

/** Kept current for as long as the panel is shown. */
function useRunViewer({ sessionId, workspace }: RunScope): RunViewer {
  // The function is passed, not called, so React creates the store on mounting and keeps it.
  // Calling it here would build a new store on each render and throw it away.
  const [store] = useState(createRunViewer)
  const viewer = useStore(store)
  // Created once with the store, so the effects below do not start over when the viewer's state
  // changes. The first effect returns leave as its cleanup: it runs on unmounting and when the
  // session or the workspace's id changes, and also discards an answer still on its way. Using the
  // id rather than the workspace object keeps a run open when that object is merely replaced.
  const { leave, follow } = viewer
  // biome-ignore lint/correctness/useExhaustiveDependencies: another scope begins at its list
  useEffect(() => leave, [leave, sessionId, workspace?.id])
  // follow comes after the list has been refreshed, and asks for nothing when no run is open or
  // the open one has ended.
  useEffect(() => pollWhileSeen(() => refreshList().then(follow), POLL_MS), [follow])
  return viewer
}

/** Left to go on, the key would stop the agent's turn. */
function closeOnEscape(event: KeyboardEvent): void {
  // Leaves the key alone if something inside the panel has used it already, or if it belongs to
  // text being composed with an input method.
  if (event.key !== 'Escape' || event.defaultPrevented || isImeComposing(event.nativeEvent)) return
  event.preventDefault()
  close()
}

/**
 * Gives title and subtitle. The step is tested first, since the run's details are still set while
 * one is shown.
 */
function headings({ detail, agent }: RunViewer, scope: RunScope, t: Translate): [string, string] {
  if (agent) return [t('workflows.panel.stepTranscriptTitle'), agent.label]
  if (!detail) return [t('common.workflowRuns'), listSubtitle(scope, t)]
  return [
    t('workflows.panel.workflowDetailTitle'),
    `${detail.workflowName} · ${detail.workspaceName}`,
  ]
}

/**
 * Takes the first line that applies: runs that can be aborted, then runs at all, then an empty
 * text for the session, the project or neither. Of five runs with two that can be aborted it says
 * 2 active; with none of those, 5 recorded.
 */
function listSubtitle({ runs, sessionId, workspace }: RunScope, t: Translate): string {
  const count = runs.filter(({ status }) => canAbortRun(status)).length
  if (count > 0) return t('workflows.panel.activeCount', { count })
  if (runs.length > 0) return t('workflows.panel.recordedCount', { count: runs.length })
  if (sessionId) return t('workflows.panel.noRunsForSession')
  return t(workspace ? 'workflows.panel.noRunsForProject' : 'workflows.panel.noRunsYet')
}
