import type { Turn } from './agent'

/** The user's words below what the application says about the team, without their heading. */
function taskOf(prompt: string): string {
  const said = prompt.slice(prompt.indexOf('team_task_chain'))
  const at = said.indexOf('\n\n')
  return (at < 0 ? '' : said.slice(at)).replace(/^\s*[^:：\n]*[:：]\s*/, '').trim()
}

/** A line for each teammate; the last one gets what is left over, or looks at what the others did. */
export function shareOut(task: string, members: string[]) {
  const lines = task.split('\n').filter((line) => line.trim())
  return members.map((assignee, at) => {
    const isLast = at === members.length - 1
    const description =
      lines.slice(at, isLast ? undefined : at + 1).join('\n') || `plan a review of: ${lines[0]}`
    return { subject: subjectOf(description), description, assignee }
  })
}

/** Other lists, such as that of a task's repositories, may stand beside the roster. */
export function teammatesIn(instructions: string): string[] {
  const [, roster = ''] = /in roster order:\n((?:- .*\n?)+)/.exec(instructions) ?? []
  return [...roster.matchAll(/^- (\S+) \(/gm)].map((match) => match[1] as string)
}

const subjectOf = (text: string) => text.trim().split('\n')[0]!.slice(0, 80)

/** Does what the prompts of the teams feature ask of a leader; false for every other prompt. */
export async function answerTeamPrompt({ run, agent, prompt }: Turn): Promise<boolean> {
  const wants = (tool: string) => prompt.text.includes(tool) && agent.toolbox.has(tool)
  if (wants('team_task_chain')) {
    const members = teammatesIn(agent.toolbox.instructionsFor(agent.context(run.signal)))
    const only = members.find((name) => prompt.text.includes(`"${name}"`))
    const task = taskOf(prompt.text)
    const tasks = only
      ? [{ subject: subjectOf(task), description: task, assignee: only }]
      : shareOut(task, members)
    await run.think(
      only ? `This is for ${only} alone.` : 'Each teammate gets one line of this task.',
    )
    const { text, isError } = await run.call('team_task_chain', { tasks, onlyAssignee: only })
    const lines = tasks.map(({ assignee, subject }) => `1. **${assignee}**: ${subject}`)
    await run.say(isError ? text : `The team works on it, in this order:\n\n${lines.join('\n')}`)
    return true
  }
  const unfinished = prompt.text.match(/^- \S+: #\d+ .*$/gm) ?? []
  if (!wants('team_inbox') && unfinished.length === 0) return false
  const reports = wants('team_inbox') ? [(await run.call('team_inbox', {})).text] : []
  const said = [...unfinished.map((task) => `${task} (not done)`), ...reports]
  await run.say(`The team reports:\n\n${said.join('\n\n')}`)
  return true
}

/** With each look around: about a second and a half for a model of ordinary speed. */
const PAUSE_WORDS = 80

/** A teammate looks around before it begins, so that its work can be watched. */
export async function beginTask({ run, agent, prompt }: Turn): Promise<void> {
  const [, subject] = /^Your task #\d+: (.*)/.exec(prompt.text) ?? []
  if (subject === undefined) return
  await run.think(
    `My task is "${subject}". The teammates before me have finished theirs, so what they left in the folder is there to build on. First I look at what the folder holds, then I do what was asked, and in the end I tell the leader how it went.`,
  )
  await run.say(`I begin with **${subject}** and look around first.`)
  const look = [
    ['ls', { path: '.' }],
    ['glob', { path: '.', pattern: '*' }],
    ['find', { pattern: 'README*' }],
  ] as const
  for (const [tool, input] of look) {
    if (!agent.toolbox.has(tool)) continue
    await run.call(tool, input)
    await run.rest(PAUSE_WORDS)
  }
}
