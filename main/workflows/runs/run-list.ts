import type { WorkflowRun } from '../../../shared/types/workflows'
import { updateTime } from '../../../shared/workflows/run-rules'
import { mapWithConcurrency } from '../../base/map-with-concurrency'
import { runFilePaths } from '../projects/folders'
import { type WorkflowWorkspace, workflowRunDirs } from '../projects/workflow-workspaces'
import { readRunFile, statRunFile } from './run-file'
import { projectRun, type RunSummary, summarizeRun } from './run-summary'

const READ_CONCURRENCY = 16

type FolderCache = Map<string, { stamp: string; summary: Promise<RunSummary | null> }>

/** By folder, then by file. A damaged file is remembered too, or every poll would parse it again. */
const runCache = new Map<string, FolderCache>()

async function readCached(path: string, cache: FolderCache): Promise<RunSummary | null> {
  const stats = await statRunFile(path)
  if (!stats) return null
  const stamp = `${stats.mtimeMs}:${stats.size}:${stats.ino}`
  const known = cache.get(path)
  if (known?.stamp === stamp) return known.summary
  const summary = readRunFile(path).then(
    (raw) => raw && summarizeRun(raw),
    () => {
      cache.delete(path)
      return null
    },
  )
  cache.set(path, { stamp, summary })
  return summary
}

async function readRunFiles(folder: string): Promise<(RunSummary | null)[]> {
  const paths = await runFilePaths(folder)
  const cache: FolderCache = runCache.get(folder) ?? new Map()
  runCache.set(folder, cache)
  const listed = new Set(paths)
  for (const path of cache.keys()) if (!listed.has(path)) cache.delete(path)
  return mapWithConcurrency(paths, READ_CONCURRENCY, (path) => readCached(path, cache))
}

export async function readWorkspaceRuns(workspace: WorkflowWorkspace): Promise<WorkflowRun[]> {
  const dirs = await workflowRunDirs(workspace)
  const folders = await Promise.all(dirs.map(readRunFiles))
  const runs = new Map<string, WorkflowRun>()
  for (const summary of folders.flat()) {
    if (summary && !runs.has(summary.runId)) runs.set(summary.runId, projectRun(workspace, summary))
  }
  return [...runs.values()]
}

/** Newest first. */
export async function listWorkflowRuns(workspaces: WorkflowWorkspace[]): Promise<WorkflowRun[]> {
  const runs = await Promise.all(workspaces.map(readWorkspaceRuns))
  return runs.flat().sort((a, b) => updateTime(b) - updateTime(a))
}
