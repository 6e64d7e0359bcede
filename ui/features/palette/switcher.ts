/*
 * Defines what the palette can switch to and narrows workspaces and sessions to a query. File
 * results have no filter here, since they arrive already searched.
 */
import type { FileSearchResult } from '../../../shared/types/files'
import type { SessionListEntry } from '../../../shared/types/sessions'
import type { Workspace } from '../../../shared/types/workspace'
import { matchesTokens } from '../../model/agent-models/search-text'

export type SwitcherItem =
  | { kind: 'workspace'; workspace: Workspace }
  | { kind: 'session'; session: SessionListEntry }
  | { kind: 'file'; file: FileSearchResult }

/**
 * Applied after matching, so it keeps the first 8 matches in the order of the given list, not the
 * matches among its first 8 entries.
 */
const MAX_SESSION_RESULTS = 8

/**
 * The prefix keeps keys of different kinds apart, so a workspace id equal to a file path cannot
 * clash with it.
 */
export function switcherKey(item: SwitcherItem): string {
  switch (item.kind) {
    case 'workspace':
      return `ws:${item.workspace.id}`
    case 'session':
      return `session:${item.session.path}`
    case 'file':
      return `file:${item.file.path}`
  }
}

export const filterSessions = (sessions: SessionListEntry[], query: string): SessionListEntry[] =>
  sessions
    .filter(({ name, preview, projectName }) => matchesTokens(query, [name, preview, projectName]))
    .slice(0, MAX_SESSION_RESULTS)

export const filterWorkspaces = (workspaces: Workspace[], query: string): Workspace[] =>
  workspaces.filter(({ name, path }) => matchesTokens(query, [name, path]))
