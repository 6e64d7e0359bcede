import type { Turn } from './agent'

/** Does what the prompts of the teams feature ask of a leader; false for every other prompt. */
export async function answerTeamPrompt({ run, agent, prompt }: Turn): Promise<boolean> {
  const wants = (tool: string) => prompt.text.includes(tool) && agent.toolbox.has(tool)
  if (wants('team_task_chain')) {
    const roster = agent.toolbox.instructionsFor(agent.context(run.signal))
    const members = [...roster.matchAll(/^- (\S+) \(/gm)].map((match) => match[1] as string)
    const only = members.find((name) => prompt.text.includes(`"${name}"`))
    const task = prompt.text
      .slice(prompt.text.lastIndexOf('\n\n'))
      .replace(/^\s*[^:：]*[:：]\s*/, '')
    const tasks = (only ? [only] : members).map((assignee) => ({
      subject: task.split('\n')[0]?.slice(0, 80),
      description: only ? task : `Your share of this task: ${task}`,
      assignee,
    }))
    const { text } = await run.call('team_task_chain', { tasks, onlyAssignee: only })
    await run.say(text)
    return true
  }
  if (wants('team_inbox')) {
    const { text } = await run.call('team_inbox', {})
    await run.say(`The team reports:\n\n${text}`)
    return true
  }
  return false
}
