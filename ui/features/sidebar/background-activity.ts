/*
 * Turns the activity of workspaces into a dot with a tone and a label. One table holds the look
 * and rank of each state that gets a dot, and a type guard drops the states that are not in it. A
 * single workspace is looked up directly, while the summary picks the highest rank among the
 * others and uses the wording for another workspace.
 */
import type {
  SessionRuntimeActivity,
  WorkspaceActivity,
  WorkspaceActivityMap,
} from '../../../shared/types/workspace'
import { t } from '../../i18n'
import type { DotTone } from '../../store/labels'

export interface ActivityIndicator {
  tone: DotTone
  pulse: boolean
  label: string
}

/** The higher the rank, the more the user wants to know of it. Questions are counted instead. */
const STATES = {
  working: {
    rank: 1,
    tone: 'accent',
    pulse: true,
    label: 'activity.working',
    elsewhere: 'activity.workingInAnotherWorkspace',
  },
  completed: {
    rank: 2,
    tone: 'success',
    pulse: false,
    label: 'activity.completed',
    elsewhere: 'activity.completedInAnotherWorkspace',
  },
  failed: {
    rank: 3,
    tone: 'error',
    pulse: false,
    label: 'activity.failed',
    elsewhere: 'activity.failedInAnotherWorkspace',
  },
} as const

type ShownState = keyof typeof STATES

/**
 * A state such as 'needs-approval' has no entry in the table and so gets no dot.
 */
const isShown = (state: SessionRuntimeActivity | undefined): state is ShownState =>
  state !== undefined && state in STATES

export function workspaceActivityIndicator(
  activity: WorkspaceActivity | undefined,
): ActivityIndicator | null {
  if (!isShown(activity?.state)) return null
  const { tone, pulse, label } = STATES[activity.state]
  return { tone, pulse, label: t(label) }
}

/** The most important of what happens in the workspaces that are not shown. */
export function summarizeBackgroundActivity(
  activities: WorkspaceActivityMap,
  activeWorkspaceId: string | undefined,
): ActivityIndicator | null {
  // Highest rank first: with one workspace working (1) and another completed (2), completed wins.
  // Without an active workspace the filter removes nothing, and an empty list leaves first
  // undefined.
  const [first] = Object.entries(activities)
    .filter(([workspaceId]) => workspaceId !== activeWorkspaceId)
    .map(([, { state }]) => state)
    .filter(isShown)
    .sort((a, b) => STATES[b].rank - STATES[a].rank)
  if (!first) return null
  const { tone, pulse, elsewhere } = STATES[first]
  return { tone, pulse, label: t(elsewhere) }
}
