/*
 * Hands one task to two scripted subagents and tells the application how they get on. `recruit`
 * creates them with their work, and `delegate` wraps their run in a tool call of the parent,
 * either waiting for both or returning at once. The engine decides the tool's name and the way
 * progress is reported: by events, by widget, or in the details of the tool call.
 */
import type { Agent, Turn } from '../agent'
import type { ToolCall } from '../run'
import { reportByEvents } from './events'
import { Subagent, type Work } from './subagent'
import { reportByWidget } from './widgets'

/**
 * Shared by the whole process: once set, it runs in the middle of each subagent's work, also of
 * those recruited earlier that have not got that far.
 */
let midway: Work | undefined

/** Gives every subagent something more to do before its last words, such as waiting for a test. */
export function interruptSubagents(work: Work): void {
  midway = work
}

/**
 * An empty text counts as one line, since `split` never returns an empty list here.
 */
const countLines = (text: string) => text.split('\n').length

/**
 * Only creates the subagents; nothing runs until `runAll`. Their status is `running` from the
 * start all the same.
 */
function recruit(agent: Agent, task: string): Subagent[] {
  const finder = agent.toolbox.has('find') ? 'find' : 'glob'
  // Sorted by length, the longest word comes first: "fix the parser" gives "parser". The sort is
  // stable, so the earlier of two equally long words wins.
  const [word = task] = task.split(/\s+/).sort((a, b) => b.length - a.length)
  const scout: Work = async (run) => {
    await run.say('I look at which files the project has.')
    const { text, isError } = await run.call(finder, { pattern: '*' })
    await run.say('Now I go through their names, one after the other.')
    await midway?.(run)
    await run.call(finder, { pattern: '*.md' })
    await run.say(
      isError ? 'I was not able to list the files.' : `Lines in my list: ${countLines(text)}.`,
    )
  }
  const reviewer: Work = async (run) => {
    await run.say(`I search the project for "${word}", the longest word of the task.`)
    const { text } = await run.call('grep', { pattern: word })
    await run.say('Now I read what the search has brought, and weigh each place with care.')
    await midway?.(run)
    await run.call('grep', { pattern: 'TODO' })
    await run.say(`My search for "${word}" began with: ${text.split('\n', 1)[0]}`)
  }
  return [
    new Subagent(agent, 'scout', `Find the files for: ${task}`, scout),
    new Subagent(agent, 'reviewer', `Review the code for: ${task}`, reviewer),
  ]
}

/** How one engine tells of them in its tool's details. Their files are named when they are whole. */
const foregroundDetails = (subagents: Subagent[]) => ({
  progress: subagents.map(({ progress }) => progress),
  results: subagents.map(({ name, task, status, session }) => ({
    ...{ agent: name, task, status },
    sessionFile: status === 'running' ? undefined : session.file,
  })),
})

/** Hands a task to two subagents, and waits for them unless they are to work in the background. */
export async function delegate({ agent, run }: Turn, task: string, inBackground: boolean) {
  const subagents = recruit(agent, task)
  const isQor = agent.engine === 'qor'
  // `Subagent.run` settles without failing, so one subagent's failure neither rejects this nor
  // cuts the other short.
  const runAll = (onChange: (subagent: Subagent) => void, signal?: AbortSignal) =>
    Promise.all(subagents.map((one) => one.run(() => onChange(one), signal)))
  const outputs = () =>
    subagents.map(({ name, finalOutput, status }) => `- **${name}**: ${finalOutput ?? status}`)

  // Returns while the subagents still work. It passes them no signal, so stopping the parent's run
  // does not stop them. The reporter is made before they start, so a widget run is already
  // registered at their first change.
  const launch: ToolCall['perform'] = async () => {
    const asyncId = `run-${subagents[0]?.id}`
    void runAll(isQor ? reportByEvents(agent) : reportByWidget(agent, asyncId, subagents))
    return { text: 'Started in the background', details: isQor ? undefined : { asyncId } }
  }
  // Here the run's signal is passed on, so stopping the parent stops both subagents, and the call
  // then counts as an error.
  const attend: ToolCall['perform'] = async (onProgress) => {
    // A function, because status and progress must be read afresh at each report.
    const details = () => (isQor ? undefined : foregroundDetails(subagents))
    await runAll(isQor ? reportByEvents(agent) : () => onProgress('', details()), run.signal)
    return { text: outputs().join('\n'), details: details(), isError: run.signal.aborted }
  }

  await run.callAll([
    {
      name: isQor ? 'task' : 'subagent',
      arguments: { agent: subagents.map(({ name }) => name).join(', '), task },
      perform: inBackground ? launch : attend,
    },
  ])
  // By now a foreground call has ended, so `outputs` holds final words, or the bare status of a
  // subagent that did not complete.
  await run.say(
    inBackground
      ? 'Two subagents work on it in the background. Follow them in the subagents panel.'
      : `Both subagents have reported:\n\n${outputs().join('\n')}`,
  )
}
