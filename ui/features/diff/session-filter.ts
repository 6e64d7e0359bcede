import { workspaceRelativeGitPath } from '../../../shared/git/paths'
import { toolCallFile, toolKind } from '../../chat/model/tool-vocabulary'
import type { ChatMessage } from '../../model/messages/types'
import type { DiffFile } from './diff-files'
import { fileKey } from './diff-paths'

/** The files that successful calls to edit or write have named. */
function touchedFiles(messages: readonly ChatMessage[], workspacePath: string): Set<string> {
  const failed = new Set(
    messages
      .filter(({ role, isError }) => role === 'toolResult' && isError)
      .map(({ toolCallId }) => toolCallId),
  )
  const touched = new Set<string>()
  for (const { role, toolCalls = [] } of messages) {
    if (role !== 'assistant') continue
    for (const { id, name, arguments: args, isError, isExecuting } of toolCalls) {
      const kind = toolKind(name)
      if ((kind !== 'edit' && kind !== 'write') || isError || isExecuting || failed.has(id))
        continue
      const path = toolCallFile(name, args)
      if (path) touched.add(fileKey(path, workspacePath))
    }
  }
  return touched
}

export interface SessionScope {
  /** The folder that the agent works in, from which its paths start. */
  workspacePath: string
  /** The folder whose changes are shown, and its place inside its repository. */
  folder: string
  gitPrefix: string
}

export function filterSessionDiffFiles(
  files: readonly DiffFile[],
  messages: readonly ChatMessage[],
  { workspacePath, folder, gitPrefix }: SessionScope,
): DiffFile[] {
  const touched = touchedFiles(messages, workspacePath)
  const isTouched = (path: string) =>
    touched.has(fileKey(workspaceRelativeGitPath(path, gitPrefix), folder))
  return files.filter(
    ({ paths }) => paths && (isTouched(paths.newPath) || isTouched(paths.oldPath)),
  )
}
