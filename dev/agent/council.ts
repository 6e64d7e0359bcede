import { existsSync, readFileSync } from 'node:fs'
import { relative } from 'node:path'
import type { Turn } from './agent'
import { walk } from './files'
import { filesSharingWords } from './plan'
import { standInName } from './stand-ins'

const MAX_FILES = 3

/** Each member has its own concern, so that a merge shows whose step is whose. */
const OWN_STEPS = {
  vell: 'Change the smallest part that does it.',
  claude: 'Write a test first, and see it fail.',
  codex: 'List the callers, and keep them working.',
}

/** The one file that an approved plan changes: a line more harms no build there. */
const notesFile = () => (existsSync('README.md') ? 'README.md' : 'NOTES.md')

const firstLine = (text: string) => text.trim().split('\n')[0] ?? ''

const numbered = (steps: string[]) => steps.map((step, at) => `${at + 1}. ${step}`).join('\n')

/** Those that share a word with the task, else the first ones of the project. */
async function readingStep(turn: Turn, task: string): Promise<string> {
  const files = (await filesSharingWords(turn, task)).map(([file]) => file).slice(0, MAX_FILES)
  if (files.length === 0) {
    for await (const path of walk(turn.agent.cwd, turn.run.signal)) {
      if (files.push(relative(turn.agent.cwd, path)) === MAX_FILES) break
    }
  }
  const names = files.map((file) => `\`${file}\``).join(', ')
  return names ? `Read ${names}.` : 'Start from the empty folder.'
}

/** From each plan in the prompt its second step, which is the member's own, else how it begins. */
function borrowedSteps(prompt: string): string[] {
  const sections = /^=+ BEGIN UNTRUSTED PROPOSED PLAN FROM (\w+) =+\n.*\n([\s\S]*?)\n=+ END /gm
  return [...prompt.matchAll(sections)].map(([, member, plan = '']) => {
    return `${/^2\. (.+)$/m.exec(plan)?.[1] ?? firstLine(plan)} (from ${member})`
  })
}

async function propose(turn: Turn, task: string): Promise<void> {
  await turn.run.think('Looking for the files that this concerns.\n')
  const steps = [
    await readingStep(turn, task),
    OWN_STEPS[standInName ?? 'vell'],
    ...borrowedSteps(turn.prompt.text),
  ]
  const notice = standInName ? 'Practice stand-in, no model.\n' : ''
  await turn.run.say(`${notice}Plan: ${firstLine(task)}\n${numbered(steps)}\n`)
}

async function merge(turn: Turn, task: string): Promise<void> {
  const steps = [
    await readingStep(turn, task),
    ...borrowedSteps(turn.prompt.text),
    `Note the decision in \`${notesFile()}\`.`,
  ]
  await turn.run.say(`Plan: ${firstLine(task)}\n${numbered(steps)}`)
}

async function revise({ run, prompt }: Turn): Promise<void> {
  const parts = /^CURRENT CONSENSUS PLAN:\n([\s\S]*)\n\nREQUESTED CHANGES:\n([\s\S]*)/m
  const [, plan, feedback] = parts.exec(prompt.text) ?? []
  await run.say(`${plan}\nAs you asked: ${feedback}`)
}

async function implement({ run, prompt }: Turn): Promise<void> {
  const path = notesFile()
  const line = `Agreed in council. ${firstLine(prompt.text.split('APPROVED PLAN:')[1] ?? '')}`
  const before = existsSync(path) ? readFileSync(path, 'utf8').trimEnd() : ''
  const lastLine = before.slice(before.lastIndexOf('\n') + 1)
  // An edit needs a text that stands only once.
  const oldText = before.split(lastLine).length === 2 ? lastLine : before
  const { text, isError } = before
    ? await run.call('edit', { path, oldText, newText: `${oldText}\n\n${line}` })
    : await run.call('write', { path, content: `${line}\n` })
  await run.say(
    isError
      ? `That did not work: ${text}`
      : `I noted the plan in **${path}**. Its other steps need a real model.`,
  )
}

/** By the words with which the application begins each prompt. */
const ROLES: [opening: string, play: (turn: Turn, task: string) => Promise<void>][] = [
  ['You are a planning consultant.', propose],
  ["Here are other agents' plans", propose],
  ['You are the arbiter and the builder. Several agents', merge],
  ['You are the arbiter and the builder. You previously', revise],
  ['Implement the following plan', implement],
]

/** Answers as a member, as the arbiter or as who carries out the plan; false for other prompts. */
export async function answerCouncilPrompt(turn: Turn, task: string): Promise<boolean> {
  const [, play] = ROLES.find(([opening]) => turn.prompt.text.startsWith(opening)) ?? []
  await play?.(turn, task)
  return play !== undefined
}
