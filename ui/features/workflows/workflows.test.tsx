import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import type { WorkflowAgentDetail, WorkflowRunDetail } from '../../../shared/types/workflows'
import { agentCounts } from '../../model/workflows/runs'
import { held, openStore } from '../../store/testing'
import { formatCost, formatDuration, formatTokens } from './format'
import { isLongResultText, resultLabel } from './result/result-text'
import { WorkflowResult } from './result/workflow-result'
import { createRunViewer } from './run-viewer'
import { AgentTranscript } from './steps/agent-transcript'

/**
 * A running step without a transcript, of which a test overrides just what it is about.
 */
const step = (id: number, changes: Partial<WorkflowAgentDetail> = {}): WorkflowAgentDetail => ({
  id,
  label: `step ${id}`,
  status: 'running',
  hasHistory: false,
  history: [],
  transcriptSource: 'none',
  transcriptComplete: false,
  ...changes,
})

const run = (runId: string, changes: Partial<WorkflowRunDetail> = {}): WorkflowRunDetail => ({
  workspaceId: 'w1',
  workspaceName: 'project',
  cwd: '/project',
  runId,
  workflowName: 'tour',
  status: 'running',
  phases: [],
  agents: [step(1), step(2)],
  startedAt: 'then',
  updatedAt: 'now',
  logs: [],
  ...changes,
})

test('a late answer replaces nothing that the user did meanwhile', async () => {
  const { bridge } = await openStore()
  // Kept as a function, so that each viewer() reads the state of that moment.
  const viewer = createRunViewer().getState
  /** Asks, lets the user act, and only then lets the answer through. */
  async function late(ask: () => Promise<void>, answer: WorkflowRunDetail, act: () => unknown) {
    const [wait, release] = held(answer)
    bridge.answers['workflow:get-run'] = wait
    // The viewer calls the bridge before its first await, so this request has taken the held
    // answer by the time the next line replaces it. Requests made by act are thus answered at
    // once, ahead of the older one.
    const asked = ask()
    bridge.answers['workflow:get-run'] = (_, runId) => run(runId)
    await act()
    release()
    await asked
  }
  const [a, b] = [run('a'), run('b')]
  const changed = run('a', { updatedAt: 'later' })

  // Leaving during the opening wins over the answer. Next, opening a while b is on its way must
  // end with a, and leaving during a refresh must not bring the run back.
  await late(() => viewer().open(a), a, viewer().leave)
  expect(viewer()).toMatchObject({ detail: null, isLoading: false })
  await late(
    () => viewer().open(b),
    b,
    () => viewer().open(a),
  )
  expect(viewer().detail).toEqual(a)
  await late(viewer().follow, changed, viewer().leave)
  expect(viewer().detail).toBeNull()

  await viewer().open(a)
  // The second refresh takes over the turn and finds nothing new, so the changed data of the first
  // is dropped and a stays.
  await late(viewer().follow, changed, () => viewer().refresh(a))
  expect(viewer().detail).toEqual(a)
  viewer().select(step(1))
  // Going back to the run begins no new turn, so the late answer is still taken. The step stays
  // closed, because the choice is read after the wait.
  await late(viewer().follow, changed, () => viewer().select(null))
  expect(viewer()).toMatchObject({ detail: changed, agent: null })
})

test('a refresh changes only what has changed, and an ended run is left alone', async () => {
  let answer = run('a')
  // Cloning gives new objects for each answer, as a real bridge would. Without it the identity
  // checks below would pass even if nothing were kept.
  const { bridge } = await openStore({ 'workflow:get-run': () => structuredClone(answer) })
  const viewer = createRunViewer().getState
  await viewer().open(answer)
  viewer().select(viewer().detail!.agents[1]!)
  const before = viewer()
  await viewer().follow()
  // Equal data must not even replace the state object.
  expect(viewer()).toBe(before)

  answer = run('a', { agents: [step(1), step(2, { status: 'done' })] })
  await viewer().follow()
  // The second step changed, so the first keeps its object while the selection moves to the new
  // version of the second.
  expect(viewer().detail?.agents[0]).toBe(before.detail?.agents[0])
  expect(viewer().agent?.status).toBe('done')
  // The chosen step is missing from this answer, so the selection is cleared. The run has also
  // ended, which matters for the next calls.
  answer = run('a', { status: 'failed', agents: [step(1)] })
  await viewer().follow()
  expect(viewer().agent).toBeNull()

  delete bridge.answers['workflow:get-run']
  await viewer().follow()
  await viewer().refresh(run('b'))
  // One opening and three follows. The ended run is not followed any more, and b is not the open
  // run.
  expect(bridge.callsTo('workflow:get-run')).toHaveLength(4)
  // An explicit refresh asks even for an ended run. With its answer removed from the bridge, the
  // details shown must stay.
  await viewer().refresh(answer)
  expect(bridge.callsTo('workflow:get-run')).toHaveLength(5)
  expect(viewer().detail).toEqual(answer)
})

test('lists asked for behind a slow one share the next, and unchanged runs stay the same', async () => {
  const [slow, release] = held([run('a'), run('b')])
  const { get, bridge, settle } = await openStore({ 'workflow:list': slow })
  const first = get().refreshWorkflowRuns()
  await settle()
  bridge.answers['workflow:list'] = () => [run('b'), run('a', { status: 'paused' })]
  // Both are asked for while the first list is still held, and together they cause one further
  // request, hence two calls in all.
  const others = [get().refreshWorkflowRuns(), get().refreshWorkflowRuns()]
  release()
  await first
  const [, b] = get().workflowRuns
  await Promise.all(others)
  expect(bridge.callsTo('workflow:list')).toHaveLength(2)
  const runs = get().workflowRuns
  // The run moved from second to first place and kept its object, so runs are not matched by
  // position.
  expect(runs[0]).toBe(b)
  await get().refreshWorkflowRuns()
  // With nothing changed the array itself is kept too.
  expect(get().workflowRuns).toBe(runs)
})

test('totals count the agents that are not listed too', () => {
  const crowd = run('a', {
    agents: [step(1, { phase: 'one' }), step(2, { status: 'skipped' })],
    moreAgents: [{ phase: 'one', status: 'done', count: 6 }],
  })
  // A skipped agent counts as done: 1 and the 6 unlisted make 7 of 8, and 87.5 percent rounds to
  // 88.
  expect(agentCounts(crowd)).toEqual({ done: 7, running: 1, total: 8, percent: 88 })
  // Phase "one" has one listed and six unlisted agents. The listed one is still marked as running,
  // but in an aborted run it does not count as such.
  expect(agentCounts({ ...crowd, status: 'aborted' }, 'one')).toMatchObject({
    total: 7,
    running: 0,
  })
})

test('figures and labels', () => {
  // Zero gives an empty text, hence the leading comma. Below 10,000 there is one decimal, so 9999
  // becomes 10.0k while 10,000 is 10k.
  expect([0, 999, 1000, 1150, 9999, 10_000, 14_500].map(formatTokens).join()).toBe(
    ',999 tok,1.0k tok,1.2k tok,10.0k tok,10k tok,15k tok',
  )
  expect([-1, 0.004, 0.009_999, 2].map(formatCost).join()).toBe(',$0.0040,$0.0100,$2.00')
  // 59.5 seconds round up to 60s, but past a minute the rest is cut: 3,725.999 seconds are 62
  // minutes and 5.999 seconds, shown as 5s.
  expect([0, 400, 59_500, 3_725_999].map(formatDuration).join()).toBe(',0s,60s,62m 5s')
  expect(['totalCostUsd', '_files_changed', 'JSONData', '--'].map(resultLabel).join()).toBe(
    'Total Cost Usd,Files changed,JSONData,--',
  )
  // The first two are short: exactly 140 characters, and marks that do not count. The others are
  // long by one character more, a heading, a double underscore or a carriage return.
  const texts = ['x'.repeat(140), '#1 *a*', 'x'.repeat(141), '## a', 'a__b', 'a\rb']
  expect(texts.filter(isLongResultText)).toEqual(texts.slice(2))
})

/**
 * Reduces the markup to its pieces of text, without the first, joined by bars. Entities stay
 * escaped, so a quote appears as &quot;.
 */
const drawn = (text: string) =>
  renderToStaticMarkup(<WorkflowResult text={text} />)
    .split(/<[^>]*>/)
    .filter(Boolean)
    .slice(1)
    .join('|')

// Text that is no valid JSON is drawn as Markdown. Keys that look like whole numbers come first in
// a JavaScript object, hence 2, 10, B. In the last case the blank title is passed over for the
// name, and the id is not counted among the details.
test.each([
  ['{"cut": **off', 'Markdown report|{&quot;cut&quot;: **off'],
  ['{}', '0 sections|The workflow returned an empty object.'],
  ['[]', '0 items|Output|0 items|No items'],
  ['null', 'empty|Output|empty|None'],
  [
    '{"b":false,"10":"","2":{}}',
    '3 sections|2|0 fields|No details|10|0 characters|Empty|B|boolean|No',
  ],
  ['[true,{"a":1},1e21]', '3 items|Output|3 items|Yes|Item 2|1e+21'],
  [
    '[{"title":" ","name":"A","Id":"x","in":[{}],"n":1},{"id":7}]',
    '2 items|Output|2 items|01|A|2 details|In|1 item|N|1|02|Item 2|No details',
  ],
])('the result %s', (text, expected) => {
  expect(drawn(text)).toBe(expected)
})

test('of a large result the beginning is drawn, and the rest is counted', () => {
  const numbers = (length: number) => Array.from({ length }, (_, index) => index)
  // The numbers start at 0, so 39 is the fortieth and last item drawn, and 5 of 45 remain.
  expect(drawn(JSON.stringify(numbers(45)))).toMatch(/\|39\|\+ 5 more items$/)
  // Spreading the array gives an object with the keys 0 to 1002. A thousand are drawn, up to 999,
  // and 3 are counted, both at the top and one level down.
  const keys = { ...numbers(1003) }
  expect(drawn(JSON.stringify(keys))).toMatch(/^1003 sections.*\|999\|number\|\+ 3 more items$/)
  expect(drawn(JSON.stringify({ keys }))).toMatch(/\|999\|999\|\+ 3 more items$/)
})

test('a transcript says how much it lacks, and where', () => {
  const history = [{ role: 'toolResult', kind: 'toolResult', text: 'found', moreChars: 7 }]
  const agent = step(1, { history, earlierEntries: 50, laterEntries: 146 })
  const markup = renderToStaticMarkup(<AgentTranscript agent={agent} onBack={() => {}} />)
  // The order is part of the check: earlier entries, the text, its missing characters, later
  // entries. The s flag lets the dots match line breaks too.
  expect(markup).toMatch(/\+ 50 more items.*found.*\+ 7 more characters.*\+ 146 more items/s)
})
