import { existsSync } from 'node:fs'
import { extname } from 'node:path'
import type { Respond, Turn } from './agent'
import { answerCouncilPrompt } from './council'
import { planFor } from './plan'
import { readRequest } from './request'
import sample from './sample.md?raw'
import { findSkills, skillSteps } from './skills'
import { ABOUT } from './slash-commands'
import { delegate } from './subagents/delegate'
import { answerTeamPrompt, beginTask } from './team'

interface NextStep {
  label: string
  prompt: string
}

interface Skill {
  usage: string
  does: string
  pattern: RegExp
  /** Does it, with the groups of the pattern; may answer what could come next. */
  act(turn: Turn, ...words: string[]): Promise<NextStep[] | undefined>
}

const step = (label: string, prompt: string): NextStep => ({ label, prompt })

const SHOWN_LINES = 40

/** A code block that no backticks inside it can end, cut to a length that reads well in a chat. */
function fenced(text: string, language = ''): string {
  const lines = text.trimEnd().split('\n')
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(longest + 1)
  const block = [fence + language, ...lines.slice(0, SHOWN_LINES), fence].join('\n')
  const left = lines.length - SHOWN_LINES
  return left > 0 ? `${block}\n\n… and ${left} more` : block
}

/** Calls a tool and says in a few words how it went. */
async function use(
  { run }: Turn,
  name: string,
  input: Record<string, unknown>,
  show: (text: string) => string,
): Promise<boolean> {
  const { text, isError } = await run.call(name, input)
  await run.say(isError ? `That did not work:\n\n${fenced(text)}` : show(text))
  return !isError
}

const SKILLS: Skill[] = [
  {
    usage: 'read FILE',
    does: 'shows a file',
    pattern: /^(?:read|open|show)\s+@?(\S.*)$/i,
    act: async (turn, path) => {
      const show = (text: string) => `**${path}**\n\n${fenced(text, extname(path).slice(1))}`
      if (!(await use(turn, 'read', { path }, show))) return
      return [step(`Search for ${path}`, `search ${path}`), step('List the files', 'list')]
    },
  },
  {
    usage: 'list [FOLDER]',
    does: 'lists a folder',
    pattern: /^(?:list|ls)(?:\s+@?(\S.*))?$/i,
    act: async (turn, path = '.') => {
      const show = (text: string) => `\`${path}\` holds:\n\n${fenced(text)}`
      const [name, input] = turn.agent.toolbox.has('ls')
        ? ['ls', { path }]
        : ['glob', { path, pattern: '*' }]
      await use(turn, name, input, show)
      return existsSync('README.md') ? [step('Read the README', 'read README.md')] : undefined
    },
  },
  {
    usage: 'find NAME',
    does: 'finds files by name; `*` stands for anything',
    pattern: /^find\s+(\S.*)$/i,
    act: async (turn, pattern) => {
      const name = turn.agent.toolbox.has('find') ? 'find' : 'glob'
      await use(turn, name, { pattern }, fenced)
      return undefined
    },
  },
  {
    usage: 'search TEXT',
    does: 'searches the files of the workspace',
    pattern: /^(?:search|grep)(?:\s+for)?\s+(\S.*)$/i,
    act: async (turn, pattern) => {
      await use(turn, 'grep', { pattern }, fenced)
      return undefined
    },
  },
  {
    usage: 'run COMMAND',
    does: 'runs a shell command',
    pattern: /^(?:run|\$)\s+(\S[\s\S]*)$/i,
    act: async (turn, command) => {
      await use(turn, 'bash', { command }, fenced)
      return undefined
    },
  },
  {
    usage: 'edit FILE: OLD => NEW',
    does: 'replaces a text that stands once in the file',
    pattern: /^edit\s+@?([^:\n]+?)\s*:\s*([\s\S]+?)\s*=>\s*([\s\S]*)$/i,
    act: async (turn, path, oldText, newText) => {
      const show = () => `Replaced the text in **${path}**.`
      if (!(await use(turn, 'edit', { path, oldText, newText }, show))) return
      return [step('See the change', 'run git diff'), step(`Read ${path}`, `read ${path}`)]
    },
  },
  {
    usage: 'write FILE: TEXT',
    does: 'writes a file',
    pattern: /^write\s+@?([^:\n]+?)\s*:\s*([\s\S]*)$/i,
    act: async (turn, path, content) => {
      const show = () => `Wrote **${path}**.`
      if (!(await use(turn, 'write', { path, content: `${content}\n` }, show))) return
      return [step(`Read ${path}`, `read ${path}`)]
    },
  },
  {
    usage: 'ask [QUESTION: A, B, C]',
    does: 'asks you to choose, and waits',
    pattern: /^ask(?:\s+([^:]+):\s*(\S.*))?$/i,
    act: async (
      turn,
      question = 'What do you want to see?',
      choices = 'Files, Markdown, Nothing',
    ) => {
      const options = choices.split(',').map((label) => ({ label: label.trim() }))
      await use(turn, 'ask_user', { question, options }, (text) => text)
      return undefined
    },
  },
  {
    usage: 'dialogs',
    does: 'opens one dialog of each kind, as extensions do',
    pattern: /^dialogs$/i,
    act: async ({ run, agent }) => {
      const { ui } = agent.context(run.signal)
      if (!ui) throw new Error('Nobody is there to answer')
      ui.setStatus('practice', 'Waiting for your answers')
      const answers = {
        select: await ui.select('Pick a colour', ['Red', 'Green', 'Blue']),
        confirm: await ui.confirm('Go on?', 'Two more dialogs follow.'),
        input: await ui.input('Name a file', 'notes.txt'),
        editor: await ui.editor('Change this text', 'First line\nSecond line'),
      }
      ui.setStatus('practice')
      ui.notify('That was the last one')
      await run.say(fenced(JSON.stringify(answers, null, 2), 'json'))
      return undefined
    },
  },
  {
    usage: 'plan TASK',
    does: 'looks for the files that a task may concern',
    pattern: /^plan\s+(\S[\s\S]*)$/i,
    act: async (turn, task) => {
      await planFor(turn, task ?? '')
      return undefined
    },
  },
  {
    usage: 'delegate TASK [in background]',
    does: 'hands a task to two subagents, which the subagents panel shows',
    pattern: /^delegate\s+(\S[\s\S]*?)(\s+in (?:the )?background)?$/i,
    act: async (turn, task = '', inBackground) => {
      await delegate(turn, task, inBackground !== undefined)
      return undefined
    },
  },
  {
    usage: 'markdown',
    does: 'shows tables, code, formulas and more',
    pattern: /^markdown$/i,
    act: async ({ run }) => {
      await run.say(sample)
      return undefined
    },
  },
  {
    usage: 'skills',
    does: 'lists the skills that it finds',
    pattern: /^skills$/i,
    act: async ({ run, agent }) => {
      const found = findSkills(agent.engine, agent.cwd)
      const lines = found.map(({ name, description }) => `- **${name}**: ${description}`)
      await run.say(lines.join('\n') || 'There are none.')
      return undefined
    },
  },
  {
    usage: 'context',
    does: 'shows what the application tells its agents with every prompt',
    pattern: /^context$/i,
    act: async ({ run, agent }) => {
      const told = agent.toolbox.instructionsFor(agent.context(run.signal))
      await run.say(told || 'Nothing.')
      return undefined
    },
  },
  {
    usage: 'fail',
    does: 'ends with an error, as when a provider is out of reach',
    pattern: /^fail$/i,
    act: async () => {
      throw new Error('This failure was asked for')
    },
  },
]

const HELP = [
  ABOUT,
  '',
  '| Write | and it |',
  '| --- | --- |',
  ...SKILLS.map(({ usage, does }) => `| \`${usage}\` | ${does} |`),
  '| `/workflows run tour` | looks at the project in three phases, beside the conversation; before the last it waits for "Resume" |',
  '',
  'With a team awake, write one such line for each teammate: they work through them in turn.',
].join('\n')

const FIRST_STEPS = [
  step('List the files', 'list'),
  step('Show Markdown', 'markdown'),
  step('Plan a task', 'plan tidy up the tests'),
]

async function suggest({ run, agent }: Turn, steps: NextStep[]): Promise<void> {
  const tool = 'suggest_next_steps'
  if (!agent.toolbox.has(tool)) return
  if (agent.engine === 'vell') await run.call(tool, { steps })
  else await run.call('write', { path: `xd://${tool}`, content: JSON.stringify({ steps }) })
}

/** False for what it doesn't understand. */
async function obey(turn: Turn, text: string): Promise<boolean> {
  for (const skill of SKILLS) {
    const match = skill.pattern.exec(text)
    if (!match) continue
    if (turn.agent.thinkingLevel !== 'off')
      await turn.run.think(`That is \`${skill.usage}\`: it ${skill.does}.`)
    const steps = await skill.act(turn, ...(match.slice(1) as string[]))
    if (steps) await suggest(turn, steps)
    return true
  }
  return false
}

/** Goes through the steps of the skill that a prompt names; false when it names none. */
async function followSkill(turn: Turn, text: string): Promise<boolean> {
  const name = /^\/skill:(\S+)/.exec(text)?.[1]
  if (!name) return false
  const { agent, run } = turn
  const skill = findSkills(agent.engine, agent.cwd).find((one) => one.name === name)
  if (!skill) {
    await run.say(`There is no skill **${name}**.`)
    return true
  }
  await run.say(`I follow the skill **${name}**: ${skill.description}`)
  for (const step of skillSteps(skill)) {
    if (!(await obey(turn, step))) await run.say(`I can't make sense of its step \`${step}\`.`)
  }
  return true
}

export const reply: Respond = async (run, prompt, agent) => {
  const turn: Turn = { run, agent, prompt }
  const request = readRequest(prompt.text)
  if (await answerTeamPrompt(turn)) return
  if (await answerCouncilPrompt(turn, request.text)) return
  if (request.commitSubject) return run.say(request.commitSubject)
  await beginTask(turn)

  if ((await followSkill(turn, request.text)) || (await obey(turn, request.text))) return
  if (request.wantsPlan) return planFor(turn, request.text)
  const known = /^(help|hello|hi|\?)$/i.test(request.text)
  await run.say(known ? HELP : `I can't make sense of that.\n\n${HELP}`)
  await suggest(turn, FIRST_STEPS)
}
