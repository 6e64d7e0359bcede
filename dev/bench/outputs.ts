import { atMost, type Figure, toKnow } from './support/figures'
import { openScripted } from './support/scripted-app'

const MB = 1_000_000
const NOTICED_MS = 100
const LINE = 'A line of "ordinary" output → as tools write it.\n'

const lines = (size: number) => LINE.repeat(size / LINE.length)

const cases = {
  'an output of 10 MB': [
    { call: { name: 'bash', arguments: { command: 'log' }, outcome: { text: lines(10 * MB) } } },
  ],
  'an output of 5 MB in one line': [
    {
      call: { name: 'bash', arguments: { command: 'min' }, outcome: { text: 'x'.repeat(5 * MB) } },
    },
  ],
  'a change of 3 MB': [
    {
      call: {
        name: 'edit',
        arguments: { path: 'a.ts', oldText: lines(1.5 * MB), newText: lines(1.5 * MB) },
        outcome: { text: 'Done' },
      },
    },
  ],
  'an output that grows to 5 MB in 50 steps': Array.from({ length: 50 }, (_, step) => ({
    send: {
      type: 'tool_execution_update',
      toolCallId: 'growing',
      toolName: 'bash',
      partialResult: { content: [{ type: 'text', text: lines(((step + 1) * 5 * MB) / 50) }] },
    },
  })),
}

/** How long typing showed late while the steps were taken in, and how long that took, in ms. */
async function typeDuring(steps: object[]): Promise<{ late: number; all: number }> {
  const app = await openScripted((go) => [{ say: 'Ready.' }, go, ...steps, { say: 'Finished.' }])
  try {
    const { page, composer } = app
    await page.getByText('Ready.').waitFor()
    await composer.focus()
    await page.evaluate(() => window.chatWatch.start())
    app.go()
    const start = Date.now()
    const isOver = () => page.evaluate(() => window.chatWatch.isOver())
    while (!(await isOver())) await page.keyboard.type('typing ', { delay: 40 })
    const all = Date.now() - start
    const { keyDelays } = await page.evaluate(() => window.chatWatch.read())
    const late = keyDelays.filter((delay) => delay > NOTICED_MS)
    return { late: late.reduce((sum, delay) => sum + delay, 0), all }
  } finally {
    await app.end()
  }
}

export default async function measureOutputs(): Promise<Figure[]> {
  const figures: Figure[] = []
  for (const [name, steps] of Object.entries(cases)) {
    const { late, all } = await typeDuring(steps)
    figures.push(
      toKnow(`ms until ${name} is shown`, all),
      atMost('share of that time in which typing showed late', late / all, 0.15),
    )
  }
  return figures
}
