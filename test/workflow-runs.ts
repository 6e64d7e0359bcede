import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sanitizePath } from '../main/sessions/project-folders'
import { workflowProjectKey } from '../main/workflows/projects/project-key'

export const runRecord = (runId: string, fields: object = {}) => ({
  runId,
  workflowName: `flow ${runId}`,
  status: 'completed',
  startedAt: '2026-01-01T10:00:00Z',
  updatedAt: '2026-01-01T10:05:00Z',
  ...fields,
})

export const globalRunFolder = (home: string, project: string): string =>
  join(home, '.vell', 'workflows', 'projects', workflowProjectKey(project), 'runs')

export const localRunFolder = (project: string): string =>
  join(project, '.vell', 'workflows', 'runs')

function put(path: string, text: string): string {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  return path
}

export const writeRun = (folder: string, runId: string, fields: object = {}): string =>
  put(join(folder, `${runId}.json`), JSON.stringify(runRecord(runId, fields)))

/** A session file of the project, as a workflow's step or anybody else leaves it. */
export function writeSession(
  home: string,
  cwd: string,
  stem: string,
  name?: string,
  messages: object[] = [],
): string {
  const lines = [
    { type: 'session', id: stem.split('_').at(-1), cwd },
    ...(name ? [{ type: 'session_info', name }] : []),
    ...messages.map((message) => ({ type: 'message', message })),
  ]
  const folder = join(home, '.vell', 'agent', 'sessions', sanitizePath(cwd))
  return put(join(folder, `${stem}.jsonl`), lines.map((line) => JSON.stringify(line)).join('\n'))
}
