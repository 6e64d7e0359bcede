/*
 * Takes the page's requests about terminals and passes them on once their arguments, which arrive
 * as unknown values, have been checked. Starting, typing and resizing need a workspace that the
 * manager knows; acknowledging and stopping need only a string as its id. Output and the end of a
 * shell go the other way, as broadcasts that carry the workspace's id.
 */
import type { Broadcast } from '../../shared/bridge/contract'
import { isRecord } from '../../shared/values'
import { check, isString } from '../base/arguments'
import { handle } from '../base/handle'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import type { WorkspaceTerminals } from './workspace-terminals'

const DEFAULT_TERMINAL_COLS = 80
const DEFAULT_TERMINAL_ROWS = 24
const MAX_TERMINAL_DIMENSION = 10_000

interface TerminalHandlerDeps {
  workspaceManager: WorkspaceManager
  terminals: WorkspaceTerminals
  broadcast: Broadcast
}

/**
 * Only a missing value gets the fallback: null, 0, 2.5 and 10001 are refused, while 1 and 10000
 * pass.
 */
function dimension(value: unknown, fallback: number): number {
  if (value === undefined) return fallback
  const isValid = Number.isInteger(value) && Number(value) >= 1
  check(isValid && Number(value) <= MAX_TERMINAL_DIMENSION, 'Invalid terminal size')
  return Number(value)
}

const readSize = ({ cols, rows }: Record<string, unknown>) => ({
  cols: dimension(cols, DEFAULT_TERMINAL_COLS),
  rows: dimension(rows, DEFAULT_TERMINAL_ROWS),
})

export function registerTerminalHandlers({
  workspaceManager,
  terminals,
  broadcast,
}: TerminalHandlerDeps): void {
  const requireWorkspace = (workspaceId: unknown) => {
    check(isString(workspaceId), 'workspaceId must be a string')
    const workspace = workspaceManager.getWorkspace(workspaceId)
    check(workspace, 'Unknown terminal workspace')
    return workspace
  }

  handle('terminal:start', (workspaceId, options) => {
    const { path: cwd } = requireWorkspace(workspaceId)
    // The folder comes from the workspace and can't be set by the page, since readSize hands on
    // nothing but cols and rows.
    return terminals.start(
      workspaceId,
      { ...readSize(isRecord(options) ? options : {}), cwd },
      (data) => broadcast('event:terminal-data', { workspaceId, data }),
      (exitCode, signal) => broadcast('event:terminal-exit', { workspaceId, exitCode, signal }),
    )
  })
  handle('terminal:input', (workspaceId, data) => {
    requireWorkspace(workspaceId)
    check(isString(data), 'terminal input must be a string')
    return terminals.write(workspaceId, data)
  })
  handle('terminal:resize', (workspaceId, size) => {
    requireWorkspace(workspaceId)
    check(isRecord(size), 'terminal size must be an object')
    const { cols, rows } = readSize(size)
    return terminals.resize(workspaceId, cols, rows)
  })
  // An acknowledgement may come after its shell has gone; an id without a shell is then passed
  // over without an error.
  handle('terminal:acknowledge', (workspaceId, length) => {
    check(isString(workspaceId), 'workspaceId must be a string')
    check(Number.isInteger(length) && length >= 0, 'length must be a whole number')
    terminals.acknowledge(workspaceId, length)
  })
  handle('terminal:stop', (workspaceId) => {
    check(isString(workspaceId), 'workspaceId must be a string')
    // It may take its time; the next one starts beside it.
    void terminals.stop(workspaceId)
  })
  // Unlike in terminal:stop, the promise is handed back here, so that closing a workspace can wait
  // for its shell to end.
  workspaceManager.onWorkspaceClosing((workspaceId) => terminals.stop(workspaceId))
}
