/*
 * Checks the reading of workflow runs from end to end: real files are written into a sandbox, then
 * workspaces are resolved and runs listed or opened through the same functions that the app calls.
 * Run records cover order, duplicates, malformed fields and sizes beyond the limits. Session files
 * cover how a project finds its folder and how a step finds its transcript. The tests share one
 * home folder, so a project of one test can turn up in the workspaces of another.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { gitSandbox } from '../../test/git'
import {
  globalRunFolder,
  localRunFolder,
  runRecord,
  writeRun,
  writeSession,
} from '../../test/workflow-runs'
import { jsonText } from './fields'
import { workflowProjectKey } from './projects/project-key'
import { resolveWorkflowWorkspaces } from './projects/workflow-workspaces'
import { getWorkflowRun } from './runs/run-detail'
import { listWorkflowRuns } from './runs/run-list'
import { boundedTranscript, normalizeHistory } from './transcripts/history'

const sandbox = gitSandbox()
const home = () => process.env.HOME!

async function project(name: string, path = sandbox.path(name)) {
  mkdirSync(path, { recursive: true })
  // Resolved anew at each call, so runs written since are seen. The registered workspace comes
  // first in the answer, hence the index.
  const find = async () => (await resolveWorkflowWorkspaces([{ id: 'ws-1', name, path }]))[0]!
  return {
    path,
    global: globalRunFolder(home(), path),
    local: localRunFolder(path),
    list: async () => listWorkflowRuns([await find()]),
    detail: async (runId: string) => getWorkflowRun(await find(), runId),
  }
}

// Dashes are trimmed before the name is cut to 48 characters. The last name becomes 47 letters, a
// dash and "b", and the cut leaves the dash at its end.
test.each([
  ['/work/My App', 'my-app'],
  ['/', 'project'],
  ['/work/日本語', 'project'],
  [`/${'a'.repeat(47)} b`, `${'a'.repeat(47)}-`],
])('the key of %s begins with %s', (path, name) => {
  const hash = createHash('sha256').update(path).digest('hex').slice(0, 12)
  expect(workflowProjectKey(`${path}/`)).toBe(`${name}-${hash}`)
})

test('runs are listed newest first, once each, and what is malformed is passed over', async () => {
  const { global, local, list, detail, path } = await project('listed')
  // Only the first is a valid step: the others have a text as id, an empty label, or are no
  // record. Its unknown status "blocked" is read as "queued".
  const agents = [
    { id: 1, label: 'one', status: 'blocked', history: [{}], tokenUsage: { total: 3 } },
    { id: '2', label: 'two' },
    { id: 3, label: '' },
    null,
  ]
  // Written to both folders under one id: the global one counts, so the name "local" must not
  // appear below.
  writeRun(global, 'twice', { status: 'cancelled', agents, phases: ['a', 1, ''], sessionId: '' })
  writeRun(local, 'twice', { workflowName: 'local' })
  writeRun(local, 'newer', { updatedAt: '2026-02-01T00:00:00Z' })
  // A date that can't be parsed puts the run last but doesn't drop it.
  writeRun(global, 'undated', { updatedAt: 'soon' })
  writeRun(global, 'nameless', { workflowName: '' })
  const rewritten = join(global, 'rewritten.json')
  // A file caught halfway through writing. The list leaves it out, while the detail is read from
  // the backup beside it.
  writeFileSync(rewritten, '{"runId":')
  writeFileSync(`${rewritten}.bak`, JSON.stringify(runRecord('rewritten', { args: null })))

  const runs = await list()
  expect(runs.map(({ runId }) => runId)).toEqual(['newer', 'twice', 'undated'])
  expect(runs[1]).toStrictEqual({
    ...runRecord('twice', { status: 'unknown', phases: ['a', ''] }),
    workspaceId: 'ws-1',
    workspaceName: 'listed',
    cwd: path,
    agents: [{ id: 1, label: 'one', status: 'queued', hasHistory: true }],
  })
  expect(await detail('rewritten')).toMatchObject({ argsText: 'null', logs: [] })
  // The last id would lead back to an existing file if it were joined to the folder as it is.
  for (const id of ['nameless', 'missing', '../runs/twice']) expect(await detail(id)).toBeNull()

  writeRun(global, 'rewritten', { updatedAt: '2027-01-01T00:00:00Z' })
  expect((await list())[0]?.runId).toBe('rewritten')
})

test('a repository that means harm is read in bounds', async () => {
  const { local, list, detail } = await project('cloned')
  // Each of the 2000 phases gets 50 steps, and all steps of one phase share a status, as 2000 is
  // even.
  const agents = Array.from({ length: 100_000 }, (_, id) => ({
    id,
    label: 'a',
    phase: `p${id % 2000}`,
    status: id % 2 ? 'done' : 'running',
  }))
  writeRun(local, 'crowd', { agents, phases: agents.slice(0, 2000).map(({ phase }) => phase) })
  const deepFile = writeRun(local, 'deep')
  const nested = `${'['.repeat(100_000)}${']'.repeat(100_000)}`
  // Some 4 MB on disk, but two million zeros at depth 400 would each get a line with 800 spaces:
  // about 1.6 billion characters of indented JSON.
  const wide = `${'['.repeat(400)}${'0,'.repeat(2_000_000)}0${']'.repeat(400)}`
  // The closing brace is taken off so that both values can be appended as raw text.
  const head = JSON.stringify(runRecord('deep')).slice(0, -1)
  writeFileSync(deepFile, `${head},"args":${nested},"result":${wide}}`)
  truncateSync(writeRun(local, 'large'), 33 * 1024 * 1024)
  // Never ends, so reading up to its end would not return.
  symlinkSync('/dev/zero', join(local, 'zero.json'))
  // Nothing writes to the pipe, so a plain open for reading would wait forever.
  execFileSync('mkfifo', [join(local, 'pipe.json')])

  const [crowd, deep, ...others] = await list()
  expect([deep?.runId, others]).toEqual(['deep', []])
  expect([crowd?.agents.length, crowd?.phases.length, crowd?.morePhases]).toEqual([
    1000, 1000, 1000,
  ])
  expect(crowd?.moreAgents?.reduce((sum, { count }) => sum + count, 0)).toBe(99_000)
  // Phase p1 has 50 steps, all with odd ids and so done. The 1000 steps shown include one of them,
  // id 1, which leaves 49.
  expect(crowd?.moreAgents).toContainEqual({ phase: 'p1', status: 'done', count: 49 })
  expect((await detail('crowd'))?.agents).toHaveLength(1000)
  const { argsText, resultText } = (await detail('deep'))!
  expect([argsText?.length, resultText?.length]).toEqual([20_000, 160_000])
  for (const id of ['zero', 'pipe', 'large']) expect(await detail(id)).toBeNull()
})

test('a value that is cut reads like the beginning of the whole', () => {
  // The keys are chosen to catch a careless copy: assigning "__proto__" would set the prototype
  // instead of a field, and "2" moves to the front as an integer key.
  const value = JSON.parse('{"__proto__":[1,{"b":[[],{},null]}],"2":"text","z":[[1,2],[3,4]]}')
  const whole = JSON.stringify(value, null, 2)
  for (let max = 0; max <= whole.length; max++) {
    expect(jsonText(value, max)).toBe(whole.slice(0, max))
  }
})

test('a history keeps its last entries, as far as they fit', () => {
  const short = Array.from({ length: 200 }, (_, index) => ({ text: `${index}` }))
  // Of 200 entries the last 150 are kept, so the first is "50". Without a role or kind, an entry
  // counts as text of the system.
  expect(normalizeHistory(short)[0]).toStrictEqual({ role: 'system', kind: 'text', text: '50' })
  const long = 'x'.repeat(30_000)
  const transcript = boundedTranscript(short.map(() => ({ text: long, diff: long })))
  // Text and diff are each cut from 30,000 to 20,000 characters, so an entry takes 40,000 and four
  // fill the 160,000 allowed. That leaves 146 of the 150 kept.
  expect(transcript).toMatchObject({ earlierEntries: 50, laterEntries: 146 })
  expect(transcript.history.map(({ moreChars }) => moreChars)).toEqual(Array(4).fill(20_000))
  expect(boundedTranscript([{ text: 'x' }])).toStrictEqual({
    history: [{ role: 'system', kind: 'text', text: 'x' }],
  })
})

test('projects that are no workspace are found by their sessions, or named by their key', async () => {
  const [byHeader, byRun, lost] = ['by-header', 'by-run', 'Lost One'].map((name) =>
    sandbox.path(name),
  ) as [string, string, string]
  // The run names session "older", not "a", so this project can be found only by the header of its
  // newest session.
  writeSession(home(), byHeader, '2026_a')
  writeSession(home(), byRun, '2025_older')
  // Shares the session folder, and hides the other's header there.
  writeSession(home(), sandbox.path('by/run'), '2026_b')
  for (const path of [byHeader, byRun, lost]) {
    // For the lost project this id leads to a session of by-run, whose folder gives another key.
    // It therefore stays without a folder.
    writeRun(globalRunFolder(home(), path), 'run', { sessionId: 'older' })
  }
  // The capital letter doesn't fit the pattern of a key.
  mkdirSync(join(home(), '.vell/workflows/projects/Not-0123456789ab'))

  const workspaces = await resolveWorkflowWorkspaces([])
  const found = (path: string) =>
    workspaces.find(({ id }) => id === `workflow-${workflowProjectKey(path)}`)
  expect(found(byHeader)).toMatchObject({ name: 'by-header', path: byHeader })
  expect(found(byRun)).toMatchObject({ name: 'by-run', path: byRun })
  // With no folder known, the project's own directory under the workflow home stands in as its
  // path.
  const ownFolder = dirname(globalRunFolder(home(), lost))
  expect(found(lost)).toMatchObject({ name: 'lost-one', path: ownFolder })
  expect(await listWorkflowRuns([found(lost)!])).toHaveLength(1)
  expect(workspaces.at(-1)?.path).toBe(process.cwd())
  expect(workspaces.map(({ id }) => id).join()).not.toContain('Not-')
  // Nor does a workspace take the runs of a project whose session folder it shares.
  expect(await (await project('by/header')).list()).toEqual([])
})

test('a workspace that was opened through a link has the runs and transcripts of the real folder', async () => {
  const real = await project('real')
  writeRun(real.global, 'run', { agents: [{ id: 1, label: 'step' }] })
  writeSession(home(), real.path, '1_a', 'workflow:run step', [{ role: 'user', content: 'Go' }])
  const path = sandbox.path('link')
  symlinkSync(real.path, path)

  const all = await resolveWorkflowWorkspaces([{ id: 'ws-1', name: 'link', path }])
  const runs = (await listWorkflowRuns(all)).filter(({ agents }) => agents[0]?.label === 'step')
  // One run only: the real folder's key already belongs to the workspace, so it isn't added as a
  // second project.
  expect(runs).toMatchObject([{ workspaceId: 'ws-1', cwd: path }])
  expect((await getWorkflowRun(all[0]!, 'run'))?.agents[0]?.transcriptComplete).toBe(true)
})

test('a step takes the one session that its label or its prompt names, else what the run captured', async () => {
  const { path, global, detail } = await project('matched')
  const sessions = [
    ['run review ', 'A'],
    ['run review notes', 'B'],
    ['run twin', 'Do C now'],
    ['run twin', 'D'],
    ['run2 other', 'E'],
  ]
  for (const [index, [name, content]] of sessions.entries()) {
    writeSession(home(), path, `${index}_id`, `workflow:${name}`, [{ role: 'user', content }])
  }
  const history = [{ text: 'captured' }]
  // In turn: the label wins over the prompt, the prompt alone finds B, "C" within the prompt
  // decides between two twins, neither twin fits, and session E belongs to another run.
  const steps = [
    { label: 'review', prompt: 'B' },
    { label: 'lint', prompt: 'B' },
    { label: 'twin', prompt: 'C' },
    { label: 'twin', prompt: 'neither', history },
    { label: 'other', prompt: 'E', result: null, resultPreview: 'done' },
  ]
  writeRun(global, 'run', { agents: steps.map((step, id) => ({ id, ...step })) })
  writeRun(global, 'run2', { agents: [{ id: 1, label: 'alone' }] })

  const { agents } = (await detail('run'))!
  expect(
    agents.map(({ history, transcriptSource }) => [history[0]?.text, transcriptSource]),
  ).toEqual([
    ['A', 'persisted-session'],
    ['B', 'persisted-session'],
    ['Do C now', 'persisted-session'],
    ['captured', 'run-history'],
    [undefined, 'none'],
  ])
  expect(agents[4]?.resultText).toBe('done')
  // A run with a single step takes its only session, though neither label nor prompt fits.
  expect((await detail('run2'))?.agents[0]?.history[0]?.text).toBe('E')

  const call = { type: 'toolCall', name: 'read' }
  // Replaces session A. Neither the assistant's bare string nor the empty text block gives an
  // entry, and the two texts of the tool result are joined by a line break.
  writeSession(home(), path, '0_id', 'workflow:run review', [
    { role: 'assistant', content: 'plain' },
    { role: 'assistant', content: [{ type: 'thinking', thinking: 'Hm' }, { text: '' }, call] },
    {
      role: 'toolResult',
      toolName: 'read',
      isError: true,
      content: [{ text: 'a' }, { text: 'b' }],
    },
  ])
  expect((await detail('run'))?.agents[0]?.history).toStrictEqual([
    { role: 'assistant', kind: 'thinking', text: 'Hm' },
    { role: 'assistant', kind: 'toolCall', text: JSON.stringify(call, null, 2), toolName: 'read' },
    { role: 'toolResult', kind: 'toolResult', text: 'a\nb', toolName: 'read', isError: true },
  ])
})
