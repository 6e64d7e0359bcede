import { askApplication } from './ask-application'
import type { Json } from './files'
import type { AgentApi, AgentContext } from './interface'

/** Ten minutes, and time for the recommended answer that the application gives when they are over. */
const LONGEST_WAIT_MS = 10 * 60 * 1000 + 30_000
const MAX_OPTIONS = 6

const DISMISSED = 'The user dismissed the question. Go on without an answer, or stop here.'
const UNANSWERED = 'The user did not answer in time. Go on without an answer, or stop here.'

/** The application drops a question that breaks its rules without a word: say here what is wrong. */
function checkQuestion({ question, options, recommended }: Json): void {
  if (typeof question !== 'string' || !question.trim()) throw new Error('The question is empty')
  const labels = (Array.isArray(options) ? options : []).flatMap((option) => {
    const label = typeof option?.label === 'string' ? option.label.trim().toLowerCase() : ''
    return label || []
  })
  const offered = [...new Set(labels)].slice(0, MAX_OPTIONS)
  if (offered.length < 2) throw new Error('Offer at least two different options')
  const choice = typeof recommended === 'string' ? recommended.trim().toLowerCase() : ''
  if (choice && !offered.includes(choice)) {
    throw new Error('The recommended option is not among the options')
  }
}

function describe(answer: Json): string {
  const selected = Array.isArray(answer.selected) ? answer.selected : []
  const lines = []
  if (selected.length > 0) lines.push(`The user chose: ${selected.join(', ')}`)
  if (typeof answer.other === 'string' && answer.other)
    lines.push(`The user wrote: ${answer.other}`)
  return lines.join('\n')
}

async function ask(input: Json, context: AgentContext): Promise<string> {
  const folder = process.env.VELL_DESKTOP_ASK_USER_DIR
  if (!folder) throw new Error('Nobody is there to answer')
  checkQuestion(input)
  const { question, options, multiSelect, recommended, timeoutSeconds } = input
  const request = {
    question,
    options,
    multiSelect: multiSelect === true,
    recommended,
    timeoutSeconds,
    sessionFile: context.sessionFile ?? undefined,
    createdAt: new Date().toISOString(),
  }
  const { signal } = context
  const answer = await askApplication(folder, request, { signal, longestWaitMs: LONGEST_WAIT_MS })
  if (answer === 'refused') return DISMISSED
  return answer === 'late' ? UNANSWERED : describe(answer)
}

/** Lets the agent put a multiple-choice question to the user and wait for the answer. */
export default function askUser(agent: AgentApi): void {
  agent.registerTool({
    name: 'ask_user',
    description:
      'Asks the user to choose when a decision is theirs to take. Waits up to 10 minutes for the answer.',
    parameters: {
      type: 'object',
      required: ['question', 'options'],
      properties: {
        question: { type: 'string' },
        options: {
          type: 'array',
          minItems: 2,
          maxItems: MAX_OPTIONS,
          items: {
            type: 'object',
            required: ['label'],
            properties: { label: { type: 'string' }, description: { type: 'string' } },
          },
        },
        multiSelect: { type: 'boolean', description: 'Whether several options may be chosen' },
        recommended: { type: 'string', description: 'Label of the option you would take' },
        timeoutSeconds: {
          type: 'number',
          description: 'After this time the recommended option is taken (5 to 600)',
        },
      },
    },
    run: ask,
  })
}
